// Stands in for a ClickHouse server that behaves as the real one cannot be made to: it speaks the HTTP
// protocol, returns prepared answers and records what it was asked.
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'

export interface ClickhouseAnswer {
  /** The first two are the names and the types of the columns. */
  readonly rows?: readonly (readonly unknown[])[]
  readonly text?: string // in place of rows, or behind them
  readonly neverEnds?: boolean // until the client closes the request
}

export interface AskedOfClickhouse {
  readonly sql: string
  readonly settings: Record<string, string>
}

export async function startClickhouse(answers: readonly [RegExp, ClickhouseAnswer][]) {
  const asked: AskedOfClickhouse[] = []
  const server = createServer((request, response) => {
    let sql = ''
    request.on('data', (text: Buffer) => (sql += text.toString()))
    request.on('end', () => {
      const { searchParams } = new URL(request.url!, 'http://localhost')
      const settings = Object.fromEntries(searchParams)
      asked.push({ sql, settings })
      const answer = answers.find(([pattern]) => pattern.test(sql))?.[1]
      write(response, answer ?? {}, settings.default_format)
    })
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const config: ConnectionConfig = {
    id: 'test',
    name: 'Test',
    engine: 'clickhouse',
    ssl: false,
    readOnly: false,
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    user: 'ketrel',
    password: 'secret',
    database: 'shop',
  }
  return {
    asked,
    config,
    /** The last request whose SQL matches. */
    lastAsked: (pattern: RegExp) => asked.findLast(({ sql }) => pattern.test(sql)),
    stop() {
      server.closeAllConnections()
      server.close()
    },
  }
}

function write(
  response: ServerResponse,
  { rows = [], text = '', neverEnds }: ClickhouseAnswer,
  format = 'TabSeparated',
): void {
  response.writeHead(200, { 'X-ClickHouse-Format': format })
  response.write(rows.map((row) => `${JSON.stringify(row)}\n`).join('') + text)
  if (!neverEnds) response.end()
}
