// Does a name in a statement stand for a table? The same name may be a column, an alias or a query of a WITH. Where
// that stays unclear, it counts as a table.

/** `skeleton`: the statement without its texts; `index`: where the name begins in it. */
export function standsForTable(name: string, index: number, skeleton: string): boolean {
  if (isOfWith(name, index, skeleton)) return false
  const before = withoutBrackets(skeleton.slice(0, index))
  if (NO_FROM.test(before) || ALIAS.test(before) || NAMES_OTHERS.test(before)) return false
  if (MAKES.test(before)) return false
  if (RIGHT_BEFORE.test(before)) return true
  if (ALTERS.test(before) || IN_COLUMN_LIST.test(before)) return false
  const clause = before.match(CLAUSES)?.at(-1) ?? ''
  // The condition of a join ends at a comma. An index or a trigger is made ON a table.
  if (clause === 'on') return before.endsWith(', ') || !RUNS_ON_ROWS.test(skeleton)
  return !BEFORE_COLUMNS.test(clause)
}

/** Whether the name is that of a query in a WITH. Within that query itself it still means the table. */
function isOfWith(name: string, index: number, skeleton: string): boolean {
  for (const found of skeleton.matchAll(WITH_QUERY)) {
    if (found[2]!.replace(/["`[\]]/g, '') !== name) continue
    const body = found.index + found[0].length - 1
    if (index < found.index || found[1]!.includes('recursive')) continue
    if (index < body || !withoutBrackets(skeleton.slice(body, index)).startsWith('(')) return true
  }
  return false
}

/** What is in brackets that are closed again has clauses of its own. */
function withoutBrackets(text: string): string {
  let rest = text
  for (let before = ''; rest !== before;) {
    before = rest
    rest = rest.replace(/ ?\([^()]*\)/g, ` ${CLOSED}`)
  }
  return rest
}

const CLOSED = '\u0001'
const WITH_QUERY =
  /(\bwith (?:recursive )?|, ?)([^\s,()]+) (?:\([^()]*\) ?)?as (?:(?:not )?materialized )?\(/g
// IS DISTINCT FROM price, extract(year FROM born)
const NO_FROM = /\bdistinct from $|\b(?:extract|substring|trim|overlay) ?\([^()]* from $/
// CREATE INDEX price ON …, ADD CONSTRAINT price, DECLARE price int
const NAMES_OTHERS =
  /\b(?:declare|index|trigger|constraint|column|function|procedure|macro|type|domain|schema|policy|rule|role|user|savepoint|rename to)(?: concurrently)?(?: if (?:not )?exists)? $/
const MAKES = /^create (?:[a-z]+ )*(?:table|view|sequence) (?:if not exists )?$/
const MODIFIERS = 'only|lateral|table|like|ignore|low_priority|quick|temp|temporary'
const ALIAS = new RegExp(
  `(?:\\bas|${CLOSED}|(?:\\b(?:from|join|into|update|using)|,) ?(?!(?:${MODIFIERS}) )[^\\s,():]+) $`,
)
const RIGHT_BEFORE =
  /(?:\b(?:from|join|into|(?<!key )update|table(?: if exists)?|only|lateral)|[(,] ?like) $/
const ALTERS = /^alter table (?:if exists )?(?:only )?[^\s]+ /
const IN_COLUMN_LIST =
  /(?:\b(?:into|insert|table|on|exists|using|copy|references|analyze|vacuum) \S+|\busing|\b(?:key|index|unique|check)(?: [^\s()]+)?) ?\([^()]*$/
const CLAUSES =
  /\b(?:select|distinct|where|set|by|values|returning|having|from|join|into|using|key update|update|table|on)\b/g
const BEFORE_COLUMNS = /^(?:select|distinct|where|set|by|values|returning|having|key update)$/
const RUNS_ON_ROWS = /^\(*(?:select|with|insert|replace|update|delete|merge|explain)\b/
