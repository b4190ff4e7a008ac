import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { afterEach, expect, test } from 'vitest'
import { atEnd } from '../../../../tests/support/at-end'
import { createMcpHandler } from '../protocol/mcp-handler'
import { textResult, type McpTool } from '../protocol/tool'
import { McpService } from '../server/mcp-service'
import { runBridge } from './mcp-bridge'

const userDataDir = mkdtempSync(join(tmpdir(), 'ketrel-bridge-'))
atEnd(() => rmSync(userDataDir, { recursive: true }))
const service = new McpService({
  dataFolder: userDataDir,
  createHandler: () =>
    createMcpHandler({
      version: '1',
      instructions: '',
      tools: [{ name: 'who' } as McpTool],
      callTool: async (_name, _args, { client }) => textResult(client),
    }),
  log: () => {},
})
const turnOff = () => service.apply({ enabled: false, port: 0 })
const turnOn = (port = 0) => service.apply({ enabled: true, port })
afterEach(turnOff)

function startBridge() {
  const [stdin, stdout] = [new PassThrough(), new PassThrough()]
  const ended = runBridge({ userDataDir, stdin, stdout })
  const lines = createInterface({ input: stdout })[Symbol.asyncIterator]()
  const tell = (message: unknown) => {
    const line = typeof message === 'string' ? message : JSON.stringify(message)
    stdin.write(`${line}\r\n`)
  }
  return {
    tell,
    async ask(message: unknown) {
      tell(message)
      return JSON.parse((await lines.next()).value as string) as unknown
    },
    end() {
      stdin.end()
      return ended
    },
  }
}

const params = { clientInfo: { name: 'Desktop' }, protocolVersion: '2025-06-18' }
const initialize = { jsonrpc: '2.0', id: 1, method: 'initialize', params }
const who = { jsonrpc: '2.0', id: 'a', method: 'tools/call', params: { name: 'who' } }
const notification = { jsonrpc: '2.0', method: 'notifications/initialized' }
const failure = (message: string, id: unknown = 'a') => ({
  jsonrpc: '2.0',
  id,
  error: { code: -32_000, message: expect.stringContaining(message) },
})

test('a client stays the same for a server that was started anew, with another port and token', async () => {
  const bridge = startBridge()
  bridge.tell(notification) // gets no answer, or the next one would be taken for it
  expect(await bridge.ask(initialize)).toEqual(failure('Open Ketrel and turn on the MCP server', 1))
  await turnOn()
  expect(await bridge.ask(initialize)).toMatchObject({ result: { protocolVersion: '2025-06-18' } })
  bridge.tell(notification)
  const answer = { id: 'a', result: { content: [{ text: 'Desktop' }] } }
  expect(await bridge.ask(who)).toMatchObject(answer)
  await turnOff()
  service.regenerateToken()
  await turnOn()
  expect(await bridge.ask(who)).toMatchObject(answer)
  expect(await bridge.ask('{"id":')).toMatchObject({ id: null, error: { code: -32_700 } })
  const last = bridge.ask(who)
  await bridge.end()
  expect(await last).toMatchObject(answer)
})

test.each<[status: number, body: string, error: string]>([
  [500, '', 'Ketrel refused the request (500)'],
  [400, '{"id":null,"error":{"message":"Too odd."}}', 'Ketrel refused the request (400): Too odd.'],
  [401, '', 'Ketrel refused the token.'],
  [200, '<html>', 'an answer this bridge could not read'],
])('an answer %i "%s" leaves no client waiting', async (status, body, error) => {
  const server = createServer((_request, response) => response.writeHead(status).end(body))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  void service.token // the bridge reads its file
  writeFileSync(join(userDataDir, 'mcp.json'), JSON.stringify({ port, pid: process.pid }))
  expect(await startBridge().ask(who)).toEqual(failure(error))
  server.close()
})

test('a port in use is told, and quick changes end with the last one', async () => {
  const other = createServer().listen(0, '127.0.0.1')
  await once(other, 'listening')
  const { port } = other.address() as AddressInfo
  await turnOn(port)
  const message = `Port ${port} is in use by another app`
  expect(await service.settledState()).toMatchObject({ state: 'port-in-use', message })
  other.close()
  void turnOn(port)
  void turnOff()
  void turnOn(port)
  expect(await service.settledState()).toMatchObject({ state: 'listening', port })
  void turnOn()
  void turnOff()
  expect(await service.settledState()).toMatchObject({ state: 'off', message: 'Off' })
  expect(readdirSync(userDataDir)).toEqual(['mcp-token'])
})
