// Which words of a text for ClickHouse are keywords beyond doubt? Almost every keyword may also be a name there,
// and names are case-sensitive. So only what the server could read as nothing else may change its case.

import type { LayoutToken } from './layout-tokens'

/** Returns the indexes of the keywords among the tokens. */
export function clickhouseKeywords(tokens: readonly LayoutToken[]): ReadonlySet<number> {
  const keywords = new Set<number>()
  const code = tokens.flatMap(({ kind, text }, index) =>
    kind === 'comment' ? [] : [{ index, kind, text: text.toLowerCase() }],
  )
  const textAt = (at: number) => code[at]?.text ?? ';'
  let begun = '' // the first word of the statement
  let definesColumns = false
  let openCases = 0
  let sorts = false
  let endsValue = false
  let wasKeyword = false

  for (const [at, { index, kind, text }] of code.entries()) {
    const before = textAt(at - 1)
    if (before === ';') {
      begun = text
      definesColumns = text === 'create' || text === 'attach' || text === 'alter'
      openCases = 0
      endsValue = false
    }
    const isKeyword = kind === 'word' && isCertain(text, at)
    if (isKeyword) {
      keywords.add(index)
      if (text === 'case') openCases++
      if (text === 'end') openCases--
      if (text === 'as') definesColumns = false
      if (CLAUSES.has(text)) sorts = text === 'order'
      endsValue = ENDS_VALUE.has(text)
    } else if (text === '*')
      endsValue = !endsValue // all columns, or times
    else if (kind === 'word')
      endsValue = !MAY_BE_KEYWORD.has(text) // what follows a doubt is in doubt too
    else endsValue = kind === 'quoted' || /^[\w)\]}]/.test(text)
    wasKeyword = isKeyword
  }
  return keywords

  function isCertain(word: string, at: number): boolean {
    const [before, after] = [textAt(at - 1), textAt(at + 1)]
    if (before === '.' || after === '.') return false
    if (before === ';') return after !== ';'
    if (word === 'select' || word === 'with') {
      if (word === 'with' && endsValue) return true
      const mayBegin = endsValue
        ? BEFORE_A_QUERY.has(begun)
        : before === '(' || QUERIES_FOLLOW.has(before)
      return mayBegin && !definesColumns && startsValue(at + 1)
    }
    if (BEFORE_A_NAME.has(before) && !(wasKeyword && FOLLOWERS[before]?.has(word))) return false
    if (FOLLOWERS[before]?.has(word) && wasKeyword) return after !== ';'
    if (endsValue && NEVER_AN_ALIAS.has(word)) return true
    if (begun === 'alter' && ACTIONS.has(word) && PARTS.has(after))
      return endsValue || before === ','
    switch (word) {
      case 'to':
        return textAt(at - 3) === 'rename' && keywords.has(code[at - 2]!.index)
      case 'order':
      case 'partition':
        return after === 'by' && startsValue(at + 2)
      case 'distinct':
        return !endsValue && startsValue(at + 1)
      case 'not':
        return true
      case 'null':
        return !endsValue
      case 'is':
        return endsValue && (after === 'null' || after === 'not')
      case 'asc':
      case 'desc':
        return endsValue && sorts
      case 'case':
        return !endsValue && (after === 'when' ? startsValue(at + 2) : textAt(at + 2) === 'when')
      case 'when':
        return openCases > 0 && (endsValue || before === 'case')
      case 'then':
      case 'else':
      case 'end':
        return openCases > 0 && endsValue
      case 'values':
        return begun === 'insert' && endsValue && after === '('
      default:
        return false
    }
  }

  function startsValue(at: number): boolean {
    const token = code[at]
    if (token?.kind === 'quoted') return true
    if (token?.kind !== 'word') return /^[\w(*[{]/.test(token?.text ?? '')
    return !NEVER_AN_ALIAS.has(token.text) || (FUNCTIONS.has(token.text) && textAt(at + 1) === '(')
  }
}

/** The server takes none of these for the name of the value before it. */
const NEVER_AN_ALIAS = words(`
  from prewhere where and or not in as on join inner cross left right full any all asof semi anti global using group
  order having union intersect except else with between like ilike limit offset into settings format sample final
  array window qualify div mod regexp`)

/** Those that are also functions, and so may begin a value. */
const FUNCTIONS = words('left right any array not mod div format')

const BEFORE_A_QUERY = words('insert with create replace attach explain')
const QUERIES_FOLLOW = words('as union all distinct except intersect explain')
const CLAUSES = words('select from where group order limit having union')
const ENDS_VALUE = words('final end null asc desc')

/** What stands behind one of these is a name, also where it is no keyword itself. */
const BEFORE_A_NAME = words(`
  as from join into to column table database view dictionary index projection constraint update cluster engine
  exists user role function after format use describe truncate partition settings`)

const MAY_BE_KEYWORD: ReadonlySet<string> = new Set([
  ...[...NEVER_AN_ALIAS, ...BEFORE_A_NAME],
  ...words('by select distinct case when then end is null asc desc values set over interval'),
])

const JOINS = words('join outer inner left right full cross any all asof semi anti array')
const KINDS = words('table view database dictionary materialized temporary or function')

const ACTIONS = words('add drop modify rename clear comment materialize')
const PARTS = words('column index projection constraint')

/** The second words of keywords of several words. */
const FOLLOWERS: Readonly<Record<string, ReadonlySet<string>>> = {
  group: words('by'),
  order: words('by'),
  partition: words('by'),
  insert: words('into'),
  delete: words('from'),
  union: words('all distinct'),
  except: words('all distinct'),
  intersect: words('all distinct'),
  left: JOINS,
  right: JOINS,
  inner: JOINS,
  full: JOINS,
  cross: JOINS,
  global: JOINS,
  any: JOINS,
  all: JOINS,
  asof: JOINS,
  semi: JOINS,
  anti: JOINS,
  array: JOINS,
  outer: JOINS,
  create: KINDS,
  alter: KINDS,
  attach: KINDS,
  detach: KINDS,
  drop: words([...KINDS, ...PARTS].join(' ')),
  rename: words('table column'),
  add: PARTS,
  modify: PARTS,
  clear: PARTS,
  comment: PARTS,
  materialize: PARTS,
  truncate: KINDS,
  materialized: words('view'),
  or: words('replace'),
  replace: KINDS,
}

function words(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/))
}
