// Is a word a name although it could be a keyword? Most engines let nearly every keyword also be a name, and a
// name in capitals is another one, or at least another heading above the column. So its place has to decide.

import type { LayoutToken } from './layout-tokens'

/** `afterKeyword`: the word before it was none of the user's names. */
export function readsAsName(
  tokens: readonly LayoutToken[],
  index: number,
  afterKeyword: boolean,
): boolean {
  const textAt = (at: number) => tokens[at]?.text.toLowerCase() ?? ';'
  const [before, word, after] = [textAt(index - 1), textAt(index), textAt(index + 1)]
  if (before === '.' || after === '.' || before === 'format') return true
  if (TABLE_OF_STATEMENT.test([4, 3, 2, 1, 0, -1].map((back) => textAt(index - back)).join(' ')))
    return true
  if (ALWAYS_KEYWORDS.has(word) || before === ';' || KEYWORD_PAIRS.has(`${word} ${after}`))
    return false
  if (BEFORE_A_NAME.has(before) || /^[(,+\-*/<>=!%|&]/.test(before)) return true
  // What follows a value and ends the item is its alias: SELECT 1 key, …
  return !afterKeyword && !ENDS_AN_ITEM.has(word) && AFTER_AN_ITEM.has(after)
}

/** The fifth word is a name in TRUNCATE option, WITH option AS … and RENAME TO option. */
const TABLE_OF_STATEMENT =
  /; (?:truncate|describe|desc|explain) \S+ ;$|; with \S+ as$|\brename (?:\S+ \S+ )?to \S+ \S+$/

/** No engine takes these for a name that is not quoted. */
const ALWAYS_KEYWORDS = words(`
  select from where and or not in is as on join inner outer cross natural using group by order having union
  intersect except distinct case when then else with between like exists limit into null true false`)

const BEFORE_A_NAME = words(`
  select from where and or not in as on join using by having distinct case when then else between like limit
  offset into update table view index database schema column set returning references constraint use exists tables
  straight_join`)

/** Where a name could stand, but the next word shows that none does. */
const KEYWORD_PAIRS = new Set(
  `partition by,if exists,if not,current row,unbounded preceding,unbounded following,primary key,foreign key`.split(
    ',',
  ),
)

const ENDS_AN_ITEM = words('end asc desc default preceding following final cascade restrict')

const AFTER_AN_ITEM = words(
  `; , ) from where on join left right inner cross group order having union limit`,
)

function words(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/))
}
