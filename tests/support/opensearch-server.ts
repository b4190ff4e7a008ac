// Stands in for an OpenSearch cluster of two nodes, each on a port of its own: it answers as a real node did,
// gives the answers that a test prepares, and records what it was asked.
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import { createServer as createTlsServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import type { ConnectionConfig } from '../../src/shared/connections/connection-config'
import { atEnd } from './at-end'

export interface AskedOfOpenSearch {
  readonly node: number // 0 or 1
  readonly method: string
  readonly path: string // without the query
  readonly query: Record<string, string>
  readonly body: string
  readonly headers: IncomingHttpHeaders
}

export interface OpenSearchAnswer {
  readonly status?: number
  readonly json?: unknown
  readonly text?: string // in place of `json`, for numbers with many digits and for what is no JSON
  readonly type?: string // of the content
  readonly stalls?: true // in the middle of the body, until the client hangs up
}

type Answering = OpenSearchAnswer | ((asked: AskedOfOpenSearch) => OpenSearchAnswer | undefined)

/** The request as "GET /logs/_search", and what it gets. */
export type PreparedAnswer = readonly [RegExp, Answering]

export interface OpenSearchServerOptions {
  readonly tls?: readonly [{ cert: string; key: string }, { cert: string; key: string }]
}

/** The first pattern that fits answers; one may be put in front at any time: `answers.unshift(…)`. */
export async function startOpenSearch(
  prepared: readonly PreparedAnswer[] = [],
  { tls }: OpenSearchServerOptions = {},
) {
  const answers: PreparedAnswer[] = [...prepared]
  const asked: AskedOfOpenSearch[] = []
  const silentNodes = new Set<number>()
  const line = { delayMs: 0 }

  const nodes = [0, 1].map((node) => {
    const server = tls ? createTlsServer({ ...tls[node] }) : createServer()
    server.on('request', (request, response: ServerResponse) => {
      const chunks: Buffer[] = []
      request.on('data', (chunk: Buffer) => chunks.push(chunk))
      request.on('end', () => {
        const { pathname: path, searchParams } = new URL(request.url!, 'http://cluster')
        const { method = '', headers } = request
        const body = Buffer.concat(chunks).toString()
        const call = { node, method, path, query: Object.fromEntries(searchParams), body, headers }
        asked.push(call)
        if (silentNodes.has(node)) return
        setTimeout(
          () => write(response, answerTo(call, [...answers, ...ofEveryNode])),
          line.delayMs,
        )
      })
    })
    return server
  })
  await Promise.all(nodes.map((server) => once(server.listen(0, '127.0.0.1'), 'listening')))
  const [port = 0, secondPort = 0] = nodes.map((server) => (server.address() as AddressInfo).port)

  function stop() {
    for (const server of nodes) {
      server.closeAllConnections()
      server.close()
    }
  }
  atEnd(stop)

  const config: ConnectionConfig = {
    id: 'test',
    name: 'Test',
    engine: 'opensearch',
    ssl: Boolean(tls),
    readOnly: false,
    host: '127.0.0.1',
    port,
    database: '',
    user: 'ketrel',
    password: 'secret',
  }
  return {
    answers,
    asked,
    silentNodes, // take every request and never answer
    line, // to a distant cluster
    config,
    secondNode: `127.0.0.1:${secondPort}`,
    /** The last request that fits "POST /logs/_search". */
    lastAsked: (pattern: RegExp) => asked.findLast((call) => pattern.test(nameOf(call))),
    stop,
  }
}

export function catIndex(index: string, row: Record<string, string | null> = {}) {
  return {
    index,
    health: 'green',
    status: 'open',
    uuid: `uuid-of-${index}`,
    pri: '1',
    rep: '1',
    'docs.count': '1200',
    'docs.deleted': '0',
    'store.size': '86068',
    ...row,
  }
}

/** A closed index, of which a node counts nothing. */
export const closed = {
  status: 'close',
  'docs.count': null,
  'docs.deleted': null,
  'store.size': null,
}

const ofEveryNode: PreparedAnswer[] = [
  [/^HEAD \/$/, {}],
  [
    /^GET \/$/,
    {
      json: {
        name: 'node-1',
        cluster_name: 'test',
        cluster_uuid: 'Ep3_0ZuTTsy93kZo87QWCw',
        version: { distribution: 'opensearch', number: '2.4.1', build_snapshot: true },
        tagline: 'The OpenSearch Project: https://opensearch.org/',
      },
    },
  ],
  [
    /^GET \/_cluster\/health$/,
    ({ query }) => ({
      json: {
        ...(query.filter_path !== 'status' && { cluster_name: 'test', number_of_nodes: 2 }),
        status: 'yellow',
      },
    }),
  ],
  [/^GET \/_cat\/indices$/, { json: [catIndex('logs', { health: 'yellow' })] }],
  [/^GET \/_tasks$/, { json: { nodes: {} } }],
  [
    /./,
    ({ method, path }) => ({
      status: 400,
      json: { error: `no handler found for uri [${path}] and method [${method}]` },
    }),
  ],
]

function answerTo(call: AskedOfOpenSearch, answers: readonly PreparedAnswer[]): OpenSearchAnswer {
  for (const [pattern, answering] of answers) {
    if (!pattern.test(nameOf(call))) continue
    const answer = typeof answering === 'function' ? answering(call) : answering
    if (answer) return answer
  }
  throw new Error(`Nothing answers ${nameOf(call)}`)
}

function nameOf({ method, path }: AskedOfOpenSearch): string {
  return `${method} ${path}`
}

function write(
  response: ServerResponse,
  { status = 200, json, text, type = 'application/json; charset=UTF-8', stalls }: OpenSearchAnswer,
): void {
  const body = text ?? (json === undefined ? '' : JSON.stringify(json))
  response.writeHead(status, { 'content-type': type, 'content-length': Buffer.byteLength(body) })
  if (stalls) response.write(body.slice(0, Math.ceil(body.length / 2)))
  else response.end(body)
}
