// A SQL file may change settings of the session, and most dumps do. They hold for the file's own statements,
// and must be gone when the user goes on working in the same session.

import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { codeStart, sqlReading } from '../../../shared/sql/sql-reading'

/** The statement with its settings limited to the transaction. */
export function withLocalSettings(statement: string): string {
  const start = codeStart(statement)
  const code = statement.slice(start)
  const head = statement.slice(0, start)
  // We send it as UTF-8, whatever the file once was.
  if (SET_ENCODING.test(code)) return `SET LOCAL client_encoding = 'UTF8'`
  if (/^set\b/i.test(code)) return head + code.replace(SET, 'SET LOCAL')
  if (/^reset\b/i.test(code)) return head + withLocalReset(code)
  // The text of a function or a view is kept as it is.
  const isKept = /^(?:create|alter)\b/i.test(code)
  return isKept || !/set_config/i.test(code) ? statement : head + withLocalSetConfig(code)
}

const SET_ENCODING = /^set\s+(?:(?:session|local)\s+)?(?:client_encoding|names)\b/i
const SET =
  /^set(?!\s+(?:local|transaction|constraints|session\s+characteristics)\s)(?:\s+session(?=\s)(?!\s+authorization\s))?/i

function withLocalReset(code: string): string {
  if (/^reset\s+all$/i.test(code)) {
    return `SELECT set_config(name, reset_val, true) FROM pg_settings WHERE source = 'session'`
  }
  return code
    .replace(/^reset\s+(time\s+zone|session\s+authorization)$/i, 'SET LOCAL $1 DEFAULT')
    .replace(/^reset\s+([^\s]+)$/i, 'SET LOCAL $1 TO DEFAULT')
}

const SET_CONFIG_CALL =
  /(set_config\s*\(\s*'(?:[^']|'')*'\s*,\s*(?:'(?:[^']|'')*'\s*|[^,()'\s][^,()']*)?,\s*)false(?=\s*\))/iy

/** Changes only real calls: in a string or a comment, the same words may mean anything. */
function withLocalSetConfig(code: string): string {
  const pieces = new SqlPieces(code, sqlReading('postgres'))
  let out = ''
  let copied = 0
  while (pieces.next()) {
    if (pieces.kind !== 'word') continue
    SET_CONFIG_CALL.lastIndex = pieces.start
    const call = SET_CONFIG_CALL.exec(code)
    if (!call) continue
    out += `${code.slice(copied, pieces.start)}${call[1]}true`
    copied = pieces.end = SET_CONFIG_CALL.lastIndex
  }
  return out + code.slice(copied)
}
