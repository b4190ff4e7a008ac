// Does an OpenSearch request only read? What matches none of the shapes below counts as a write, so
// that a new or unknown endpoint can never slip past a read-only connection.

import { stripTrailingSemicolon } from '../engines/strip-trailing-semicolon'

export const OS_HTTP_METHODS = ['GET', 'HEAD', 'POST', 'PUT', 'DELETE', 'PATCH'] as const

export const OS_READ_ONLY_MESSAGE = 'this connection is read-only — writes are blocked'

/** `path` may carry a query string; `body` is a JSON text or what it parses to. */
export function isOsReadRequest(method: string, path: string, body?: unknown): boolean {
  const segments = exactSegments(path)
  switch (method.toUpperCase()) {
    case 'GET':
    case 'HEAD':
      if (!mayBeSqlPath(path) && !mayBeSqlPath(asServerReads(path).pathname)) return true
      return sqlParametersRead(path) && (hasNoBody(body) || sqlBodyIsRead(body))
    case 'POST':
      if (isSqlPath(segments)) return sqlParametersRead(path) && sqlBodyIsRead(body)
      return isReadEndpoint(segments) || isDocumentRead(segments)
    case 'DELETE':
      return READ_DELETE_PATHS.has(segments.join('/'))
    default:
      return false
  }
}

/** Whether the body of a request to an SQL endpoint reads: its statement does, or it is a cursor. */
export function sqlBodyIsRead(body: unknown): boolean {
  const request = typeof body === 'string' ? parsedOrNull(body) : body
  if (typeof request !== 'object' || request === null || Array.isArray(request)) return false
  const { query, cursor } = request as { query?: unknown; cursor?: unknown }
  if (typeof query === 'string') return isReadOnlyOsSql(query)
  return typeof cursor === 'string' && query === undefined
}

export function isReadOnlyOsSql(sql: string): boolean {
  const statement = stripTrailingSemicolon(sql)
  return READ_KEYWORDS.has(firstSqlKeyword(statement)) && !holdsSecondStatement(statement)
}

/** The first word of a statement in upper case, behind comments and opening parentheses. */
export function firstSqlKeyword(sql: string): string {
  const skipped = /(?:[\s(]+|--[^\n]*|\/\*[^]*?\*\/)*/y
  skipped.test(sql)
  const word = /[a-z]*/iy
  word.lastIndex = skipped.lastIndex
  return word.exec(sql)![0].toUpperCase()
}

/**
 * Splits the path exactly as it is sent: with a blank or a doubled slash, a cluster looks
 * for another index or document.
 */
function exactSegments(path: string): string[] {
  const pathname = path.split('?', 1)[0]!
  return pathname.replace(/^\//, '').replace(/\/$/, '').split('/')
}

/** Whether a server, or a proxy before it, could still take the path for that of its SQL endpoint. */
function mayBeSqlPath(path: string): boolean {
  const segments = path.split('?', 1)[0]!.split('/')
  return isSqlPath(segments.map((segment) => segment.trim()).filter((segment) => segment !== ''))
}

/** Returns the path as a server reads it, which also finds its SQL endpoint behind /_%73ql and /x/../_sql. */
function asServerReads(path: string): { pathname: string; parameters: URLSearchParams } {
  const url = new URL(`http://cluster/${path}`)
  try {
    return { pathname: decodeURIComponent(url.pathname), parameters: url.searchParams }
  } catch {
    return { pathname: url.pathname, parameters: url.searchParams }
  }
}

function isSqlPath(segments: readonly string[]): boolean {
  return SQL_PATHS.has(segments.join('/'))
}

/** Older clusters take the statement, or the whole body, from the query string. */
function sqlParametersRead(path: string): boolean {
  const { parameters } = asServerReads(path)
  return !parameters.has('source') && parameters.getAll('sql').every(isReadOnlyOsSql)
}

function hasNoBody(body: unknown): boolean {
  return body === undefined || body === null || body === ''
}

function isReadEndpoint(segments: readonly string[]): boolean {
  if (ROOT_READ_POSTS.has(segments.join('/')) || SIMULATES.test(segments.join('/'))) return true
  const [index = '', ...endpoint] = segments
  return isIndexExpression(index) && INDEX_READ_POSTS.has(endpoint.join('/'))
}

function isDocumentRead([index = '', endpoint, ...id]: readonly string[]): boolean {
  if (!isIndexExpression(index)) return false
  return (
    (endpoint === '_explain' && id.length === 1) || (endpoint === '_termvectors' && id.length <= 1)
  )
}

/** Whether the segment is the name of an index, a pattern or a list of them. */
function isIndexExpression(segment: string): boolean {
  return segment === '_all' || /^[^_%/\\#\s][^%/\\#\s]*$/.test(segment)
}

function parsedOrNull(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

/**
 * Whether more than white space follows a semicolon. Only those in literals do not count; where a
 * literal is never closed, its semicolons do too.
 */
function holdsSecondStatement(statement: string): boolean {
  const end = statement.trimEnd().length - 1
  const next = /\\.|['\n;]|--|\/\*|\*\//gs
  let inside: 'code' | 'literal' | 'line comment' | 'block comment' = 'code'
  let literalHoldsSemicolon = false
  for (let found = next.exec(statement); found; found = next.exec(statement)) {
    const [token] = found
    if (inside === 'literal') {
      if (token === ';' && found.index < end) literalHoldsSemicolon = true
      if (token === "'") inside = 'code'
    } else if (token.startsWith('\\')) {
      next.lastIndex = found.index + 1 // a backslash escapes nothing out here
    } else if (token === ';') {
      if (found.index < end) return true
    } else if (inside === 'code') {
      if (token === '--') inside = 'line comment'
      if (token === '/*') inside = 'block comment'
      if (token === "'") {
        inside = 'literal'
        literalHoldsSemicolon = false
      }
    } else if (token === (inside === 'line comment' ? '\n' : '*/')) {
      inside = 'code'
    }
  }
  return inside === 'literal' && literalHoldsSemicolon
}

const SQL_PATHS = new Set(['_plugins/_sql', '_sql', '_opendistro/_sql'])

// Endpoints whose POST only reads, for the whole cluster or behind an index expression.
const INDEX_READ_POSTS = new Set([
  '_search',
  '_msearch',
  '_count',
  '_field_caps',
  '_mget',
  '_analyze',
  '_validate/query',
  '_search/template',
  '_msearch/template',
  '_mtermvectors',
  '_rank_eval',
  '_search/point_in_time',
])
const ROOT_READ_POSTS = new Set([
  ...INDEX_READ_POSTS,
  '_search/scroll',
  '_render/template',
  '_ingest/pipeline/_simulate',
  '_index_template/_simulate',
  '_plugins/_ppl',
  '_plugins/_sql/_explain',
  '_plugins/_ppl/_explain',
  '_sql/translate',
  '_cluster/allocation/explain',
  '_plugins/_sql/close', // closes only what a read has opened
])

/** Shows what a pipeline or a template would do. */
const SIMULATES =
  /^(?:_ingest\/pipeline\/[^_%/\s][^%/\s]*\/_simulate|_index_template\/_simulate(?:_index)?\/[^%/\s]+)$/

// A DELETE of these only closes what a read has opened.
const READ_DELETE_PATHS = new Set([
  '_search/scroll',
  '_search/point_in_time',
  '_plugins/_sql/close',
])

const READ_KEYWORDS = new Set(['SELECT', 'SHOW', 'DESCRIBE', 'DESC', 'EXPLAIN'])
