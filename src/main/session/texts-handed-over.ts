// Which texts does a statement hand to functions that may run them, or take them for the name of a table? Any function
// may do so that is not known to be harmless: clear_out('goods'), query_to_xml('SELECT * FROM goods', …).

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { isHarmlessFunction } from '../connections/replay-safe-sql'

export function textsHandedOver(sql: string, engine: ConnectionEngine): string[] {
  // The functions of MySQL can't run a text, only its procedures can.
  const runsTexts = engine === 'mysql' && RUNS_TEXTS.test(sql)
  if (engine !== 'postgres' && !runsTexts && !(engine === 'mysql' && /^\s*call\b/i.test(sql))) {
    return []
  }
  const found: string[] = []
  const isHandedOver = [runsTexts] // within each parenthesis that is open
  let before = ''
  let last = ''
  for (const [token] of sql.matchAll(TOKENS)) {
    if (token === '(') {
      const mayRunTexts =
        isName(last) &&
        !NAMES_TABLE.test(before) &&
        !RUNS_NOTHING.test(last) &&
        !isHarmlessFunction(last)
      isHandedOver.push(mayRunTexts || isHandedOver.at(-1) === true)
    } else if (token === ')') isHandedOver.pop()
    else if (isHandedOver.at(-1)) {
      const text = contentOf(token, engine)
      if (text !== undefined) found.push(asHandedOver(text))
    }
    if (/^(?:--|\/\*)/.test(token)) continue
    before = last
    last = token
  }
  return found
}

/** Of words that are no statement, the first may be a name: 'goods', 'goods g, parts'. */
export function asHandedOver(text: string): string {
  return BEFORE_TABLE.test(text) ? text : text.replace(FIRST_WORDS, '$1')
}

/** Returns what stands in the quotes of a text. */
function contentOf(token: string, engine: ConnectionEngine): string | undefined {
  if (token.startsWith("'")) return token.slice(1, -1).replaceAll("''", "'")
  if (token.startsWith('"') && engine === 'mysql') return token.slice(1, -1).replaceAll('""', '"')
  return /^(\$\w*\$)([^]*)\1$/.exec(token)?.[2]
}

const RUNS_TEXTS = /\b(?:execute\s+immediate|prepare\s+\S+\s+from)\b/i
const TOKENS = /--.*|\/\*[^]*?\*\/|'(?:[^']|'')*'|(\$\w*\$)[^]*?\1|"[^"]*"|[\w$.\u0080-\uffff]+|\S/g
const NAMES_TABLE = /^(?:table|exists|into)$/i
const NO_FUNCTION =
  /^(?:check|conflict|default|elsif|enum|key|options|return|returning|to|unique|while)$/i
// These change something, but not by a statement.
const RUNS_NOTHING = /^(?:pg_catalog\.)?(?:pg_notify|set_config|pg_(?:try_)?advisory_\w+)$/i
const BEFORE_TABLE =
  /\b(?:analyze|cluster|copy|from|into|join|lock|on|only|references|sequence|table|truncate|update|using|vacuum|view)\b/i
const FIRST_WORDS = /((?:^|,)\s*(?:"[^"]*"|[^\s,"])+)[^,]*/g

function isName(token: string): boolean {
  return /^["\w$.\u0080-\uffff]/.test(token) && !NO_FUNCTION.test(token)
}
