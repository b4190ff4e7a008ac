/*
 * Talks to ToolEndpoint over HTTP with the client of the MCP SDK, as an agent would. `lend` offers
 * a single tool and returns a loan, and `connect` opens a client with that loan's address and
 * token. The tests follow a loan from its first call until it is revoked. The endpoint is shared
 * and closed after each test, so it also has to open again after a close.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { afterEach, expect, test, vi } from 'vitest'
import type { FunctionTool } from '../tools/tool-catalog'
import { ToolEndpoint, type LentTools, type ToolLoan } from './tool-endpoint'

const endpoint = new ToolEndpoint('1.0.0')
afterEach(() => endpoint.close())

const tool = (name: string): FunctionTool => ({
  type: 'function',
  function: { name, description: `Does ${name}.`, parameters: { type: 'object' } },
})
const lend = (name: string, call: LentTools['call'] = async () => '{}') =>
  endpoint.lend({ tools: [tool(name)], call })

async function connect({ url, token }: ToolLoan) {
  const client = new Client({ name: 'test', version: '1' })
  const headers = { Authorization: `Bearer ${token}` }
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
  )
  return client
}

test('each token opens the tools of one chat, until that chat has ended', async () => {
  // Both loans are asked for at once, before any server is listening, and must still end up at the
  // same address.
  const [reads, writes] = await Promise.all([lend('read'), lend('write')])
  expect(reads.url).toBe(writes.url)
  const client = await connect(reads)
  expect((await client.listTools()).tools).toMatchObject([{ name: 'read', title: 'read' }])
  await expect(client.callTool({ name: 'write' })).rejects.toThrow('Unknown tool: write')

  // Revoking twice has to be harmless: the other chat's loan goes on working.
  reads.revoke()
  reads.revoke()
  await expect(client.listTools()).rejects.toThrow('Missing or wrong token')
  await expect((await connect(writes)).listTools()).resolves.toMatchObject({
    tools: [{ name: 'write' }],
  })
  // With the last loan gone the server stops listening, so even the connection fails. The next
  // loan starts it again.
  writes.revoke()
  await vi.waitFor(() => expect(fetch(writes.url)).rejects.toThrow('fetch failed'))
  await connect(await lend('again'))
})

test('calls run one after the other, and those that are not awaited any more are aborted', async () => {
  const running: string[] = []
  const aborted = vi.fn()
  const loan = await lend('read', async (_name, { id }, signal) => {
    running.push(`${id} begins`)
    if (id === 'last') await new Promise((resolve) => signal.addEventListener('abort', resolve))
    // Gives the second call a chance to begin too early, which the order in `running` would show.
    await new Promise((resolve) => setImmediate(resolve))
    running.push(`${id} ends`)
    if (signal.aborted) aborted()
    // The second result only mentions an error inside a string, so a plain search for the word
    // would wrongly mark it as failed.
    return id === 'a' ? '{"error":"rejected"}' : '{"note":"no {\\"error\\": here"}'
  })
  const client = await connect(loan)
  const call = (id: string) => client.callTool({ name: 'read', arguments: { id } })
  const [refused, answered] = await Promise.all([call('a'), call('b')])
  expect(running).toEqual(['a begins', 'a ends', 'b begins', 'b ends'])
  expect([refused.isError, answered.isError]).toEqual([true, undefined])

  // The handler is attached at once, because revoking the loan may make this call fail before it
  // is awaited.
  const last = call('last').catch(() => {})
  await vi.waitFor(() => expect(running).toContain('last begins'))
  loan.revoke()
  await vi.waitFor(() => expect(aborted).toHaveBeenCalledOnce())
  await last
})
