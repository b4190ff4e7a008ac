// A read query of an outside AI client, asked over HTTP with the official client.
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { expect, test } from 'vitest'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { startApplication } from '../support/application'
import { connectInWindow } from '../support/connect-in-window'
import { freePort } from '../../scripts/free-port.mjs'
import { holdTo, sample } from '../support/measure'
import { createPostgresDatabase } from '../support/servers'

declare const ketrel: KetrelApi

test('a read query', async () => {
  const app = await startApplication()
  const { page } = app
  await connectInWindow(page, await createPostgresDatabase('postgres18'))
  await page.locator('.view-lines').waitFor()
  const port = await freePort()
  // Takes the first connection in the vault, the one just made, and returns its id with the token
  // that the client has to send.
  const { connection, token } = await page.evaluate(async (mcpPort) => {
    const connection = (await ketrel.vault.list())[0]!.id
    // Access and port are set before the server is switched on in a call of its own, so that both
    // are in place when it starts.
    await ketrel.settings.set({ connectionMcpAccess: { [connection]: 'read' }, mcpPort })
    await ketrel.settings.set({ mcpEnabled: true })
    return { connection, token: await ketrel.mcp.token() }
  }, port)
  // The settings may be stored before the server listens, so its status is asked until it names
  // the chosen port.
  await expect.poll(() => page.evaluate(() => ketrel.mcp.status())).toMatchObject({ port })
  const client = new Client({ name: 'Editor', version: '1' })
  const requestInit = { headers: { Authorization: `Bearer ${token}` } }
  // Connecting includes the handshake of the protocol. It happens once, ahead of the samples,
  // which then time nothing but tool calls.
  await client.connect(
    new StreamableHTTPClientTransport(new URL(`http://127.0.0.1:${port}/mcp`), { requestInit }),
  )
  const call = { name: 'run_query', arguments: { connection, sql: 'SELECT 1 AS one' } }
  // The calls go one after another over the same client, so none of them waits behind another.
  const times = await sample(30, async () => {
    const startedAt = performance.now()
    const answer = await client.callTool(call)
    // A tool can report its failure as an ordinary answer, without an exception. Looking for the
    // column name keeps a quick answer without the result from passing as a good time.
    expect(JSON.stringify(answer)).toContain('one')
    return performance.now() - startedAt
  })
  holdTo('run_query', times, 100)
  await client.close()
  await app.quit()
})
