// Which texts does a statement hand to functions that may run them, or take them for the name of a table? Any function
// may do so that is not known to be harmless: clear_out('goods'), query_to_xml('SELECT * FROM goods', …).

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { isHarmlessFunction } from '../connections/replay-safe-sql'

export function textsHandedOver(sql: string, engine: ConnectionEngine): string[] {
  // The functions of MySQL can't run a text, only its procedures can.
  if (engine !== 'postgres' && !(engine === 'mysql' && /^\s*call\b/i.test(sql))) return []
  const found: string[] = []
  const isHandedOver = [false] // within each parenthesis that is open
  let before = ''
  let last = ''
  for (const [token] of sql.matchAll(TOKENS)) {
    if (token === '(') {
      const mayRunTexts = isName(last) && !NAMES_TABLE.test(before) && !isHarmlessFunction(last)
      isHandedOver.push(mayRunTexts || isHandedOver.at(-1) === true)
    } else if (token === ')') isHandedOver.pop()
    else if (token.startsWith("'") && isHandedOver.at(-1)) {
      found.push(token.slice(1, -1).replaceAll("''", "'"))
    }
    if (/^(?:--|\/\*)/.test(token)) continue
    before = last
    last = token
  }
  return found
}

const TOKENS = /--.*|\/\*[^]*?\*\/|'(?:[^']|'')*'|"[^"]*"|[\w$.\u0080-\uffff]+|\S/g
const NAMES_TABLE = /^(?:table|exists|into)$/i
const NO_FUNCTION = /^(?:check|conflict|elsif|key|return|returning|unique|while)$/i

function isName(token: string): boolean {
  return /^["\w$.\u0080-\uffff]/.test(token) && !NO_FUNCTION.test(token)
}
