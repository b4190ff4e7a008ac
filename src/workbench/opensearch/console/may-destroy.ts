// Could a request that writes destroy something? The user is asked before each that could, on every connection.

import { isRecord } from '../../../shared/is-record'

/** Only what is known to store, change or open something passes. Anything else may delete, also a new endpoint. */
export function mayDestroy(method: string, path: string, body = ''): boolean {
  const [pathname = ''] = path.split('?', 1)
  const request = `${method.toUpperCase()} /${pathname.replace(/^\//, '').replace(/\/$/, '')}`
  if (ORDINARY.some((pattern) => pattern.test(request))) return false
  if (UPDATE.test(request)) return runsScript(parsed(body))
  if (BULK.test(request)) return !body.trim() || bulkMayDestroy(body)
  return !(request === 'POST /_aliases' && onlyAddsAliases(parsed(body)))
}

const INDEX = String.raw`/[^_%/\\\s][^%/\\\s]*`
const ID = String.raw`/[^/\\\s]+`

const ORDINARY = [
  `PUT ${INDEX}`, // a new index
  `(?:PUT|POST) ${INDEX}/_doc(?:${ID})?`,
  `(?:PUT|POST) ${INDEX}/_create${ID}`,
  `PUT ${INDEX}/_mappings?`,
  `PUT (?:${INDEX})?/_settings`,
  `(?:PUT|POST) ${INDEX}/_alias(?:es)?${ID}`,
  `POST (?:${INDEX})?/(?:_refresh|_flush|_forcemerge|_cache/clear|_open)`,
  `(?:PUT|POST) ${INDEX}/(?:_clone|_split|_shrink)${INDEX}`, // into a new index
  `POST ${INDEX}/_rollover(?:${INDEX})?`,
  `POST /_tasks${ID}/_cancel`,
  `(?:PUT|POST) /(?:_index_template|_component_template|_template|_ingest/pipeline|_scripts)${ID}`,
  `(?:PUT|POST) /_snapshot${ID}(?:${ID})?`,
].map((pattern) => new RegExp(`^${pattern}$`))

const UPDATE = new RegExp(`^POST ${INDEX}/_update${ID}$`)
const BULK = new RegExp(`^(?:PUT|POST) (?:${INDEX})?/_bulk$`)

/** A script may delete the document that it updates. */
function runsScript(update: unknown): boolean {
  return !isRecord(update) || 'script' in update
}

/** Each action has the line of its document below it, except for a deletion. */
function bulkMayDestroy(lines: string): boolean {
  const texts = lines.split('\n').filter((line) => line.trim() !== '')
  for (let at = 0; at < texts.length; at += 2) {
    const action = parsed(texts[at]!)
    const [name = '', ...others] = isRecord(action) ? Object.keys(action) : []
    if (others.length > 0 || !/^(?:index|create|update)$/.test(name)) return true
    if (name === 'update' && runsScript(parsed(texts[at + 1] ?? ''))) return true
  }
  return false
}

function onlyAddsAliases(request: unknown): boolean {
  const actions = isRecord(request) ? request.actions : undefined
  return (
    Array.isArray(actions) &&
    actions.every((action) => isRecord(action) && Object.keys(action).join() === 'add')
  )
}

function parsed(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
