// Which tables can be named at the caret, and what may be written there: a table, a column, or the beginning
// of a statement?
//
// The statement is unfinished by nature, so nothing here insists on correct SQL.

import type { SqlToken } from './read-tokens'

export interface TableRef {
  readonly path: readonly string[] // schema and name, or the name alone; empty for a subquery
  readonly alias: string | undefined
  readonly columns: Query | undefined // of a subquery
  /** The column names listed after the alias, as in `f(1) AS t (id, name)`. */
  readonly columnNames?: readonly string[]
  readonly call?: TableCall // of a function, whose rows stand here for a table
}

export interface TableCall {
  readonly path: readonly string[] // schema and name, or the name alone
  readonly hasNumbers: boolean // WITH ORDINALITY
}

/** One SELECT with the tables that it reads. `parent` is the query around it, whose tables it can name too. */
export interface Query {
  readonly parent: Query | undefined
  readonly tables: TableRef[]
  readonly output: OutputColumn[]
}

export type OutputColumn = { readonly name: string } | { readonly allOf: string | undefined } // * or alias.*

export type Expected =
  | 'statement'
  | 'table'
  | 'expression'
  | 'keyword' // a value is complete, so an operator or the next clause follows
  | 'column-list' // bare names: INSERT INTO t (…), UPDATE t SET …, JOIN t USING (…)
  | 'type'
  | 'new-name'

export interface CaretPlace {
  readonly query: Query
  readonly expects: Expected
  readonly startsValue: boolean // only a value can follow; otherwise a keyword may, as BY after ORDER
  readonly clause: string // the last of FROM, JOIN, ON, WHERE, … before the caret, in lower case
  readonly qualifier: readonly string[] // the names before the dots before the caret
  readonly mayBeNewName: boolean // the typed word may be a new name, such as an alias
  readonly commonTables: ReadonlyMap<string, CommonTable> // WITH name AS (…), by lower-case name
  readonly isMerge: boolean // in a MERGE, WHEN follows after ON
}

export interface CommonTable {
  readonly name: string
  readonly columns: Query
  readonly columnNames: readonly string[] | undefined
}

const CLAUSES = new Set(
  (
    'select from join on using where group order having limit offset set values returning into ' +
    'update table with union intersect except window delete insert merge when then call'
  ).split(' '),
)

// What may follow a table without being its alias.
const NOT_AN_ALIAS = new Set([
  ...CLAUSES,
  ...(
    'as inner left right full cross natural outer lateral tablesample final prewhere sample asof ' +
    'force use ignore fetch for qualify pivot unpivot default straight_join global any semi anti ' +
    'array not only add drop alter rename restart cascade restrict overriding partition do set'
  ).split(' '),
])

const READS_TABLES = new Set(['from', 'join', 'using', 'update'])

const TAKES_ALIASES = new Set(['select', 'from', 'join', 'using', 'update', 'into', 'returning'])

const BEFORE_A_TABLE = /^(?:truncate|describe|desc|analyze|vacuum|summarize)$/i

const VALUE_WORDS = new Set(['null', 'true', 'false', 'end', 'current_date', 'current_timestamp'])

/** What has been read so far of the statement, or of one parenthesis in it. */
interface Frame {
  query: Query
  result: Query | undefined // the first SELECT of a UNION, whose columns the whole has
  target: TableRef | undefined // of an INSERT
  joinStart: number // how many tables stand before those that an ON may name
  clause: string
  expectsTable: boolean
  readsList: boolean // commas separate tables
  wantsAlias: boolean // the parenthesis stands for a table, so an alias may follow
  common: Omit<CommonTable, 'columns'> | undefined // set when the parenthesis is the body of WITH name AS
  tableFunction: readonly string[] | undefined // set when the parenthesis holds the arguments of this function
  listsColumns: boolean // the parenthesis lists columns by their names alone
  isQuery: boolean // not a call or a list within one
  item: SqlToken[] // the tokens of the current entry in the select list
  openedAt: number // the position of the opening parenthesis among the tokens
}

/** Describes the place of the caret. `tokens` hold no comments; `caret` is the one that is being written. */
export function placeOfCaret(
  tokens: readonly SqlToken[],
  caret: SqlToken,
  isKeyword: (word: string) => boolean, // in lower case
): CaretPlace {
  const commonTables = new Map<string, CommonTable>()
  // CREATE INDEX … ON t (a, b), CREATE TRIGGER … ON t
  const isMadeOnTable =
    /^create$/i.test(tokens[0]?.text ?? '') &&
    tokens
      .slice(1, 5)
      .some(({ kind, text }) => kind === 'word' && /^(?:index|trigger)$/i.test(text))
  const stack: Frame[] = [newFrame(undefined)]
  let place: Omit<CaretPlace, 'isMerge'> | undefined
  let i = 0

  while (i < tokens.length) {
    const token = tokens[i]!
    const frame = stack.at(-1)!
    const word = token.kind === 'word' && token !== caret ? token.text.toLowerCase() : ''
    const afterDot = isSign(tokens[i - 1], '.')

    if (token === caret) {
      const expects = expected(frame, i)
      place = {
        query: visibleTo(frame),
        expects,
        startsValue: expects === 'expression' && startsValue(tokens[i - 1]),
        clause: frame.clause,
        qualifier: qualifierBefore(i),
        mayBeNewName: mayBeNewName(frame, expects, i),
        commonTables,
      }
    }

    if (isSign(token, '(')) {
      openParenthesis(frame, i)
      i++
      continue
    }
    if (isSign(token, ')')) {
      i = closeParenthesis(i + 1)
      continue
    }
    if (frame.expectsTable && !afterDot && isName(token) && !isTableModifier(word)) {
      i = readTable(frame, i)
      continue
    }
    if (word && !afterDot && CLAUSES.has(word)) enterClause(frame, word, i)
    else if (isSign(token, ',') && frame.readsList) {
      frame.expectsTable = true
      frame.joinStart = frame.query.tables.length
    } else if (frame.clause === 'select') {
      if (isSign(token, ',')) endOutputColumn(frame)
      else frame.item.push(token)
    }
    i++
  }
  while (stack.length > 0) endOutputColumn(stack.pop()!)

  const isMerge = tokens.some(({ kind, text }) => kind === 'word' && /^merge$/i.test(text))
  return { ...(place ?? { ...emptyPlace, commonTables }), isMerge }

  function expected(frame: Frame, at: number): Expected {
    const before = tokens[at - 1]
    if (!before) return 'statement'
    if (frame.expectsTable) return 'table'
    if (isSign(before, ':') && isSign(tokens[at - 2], ':')) return 'type'
    const word = before.kind === 'word' ? before.text.toLowerCase() : ''
    if (word === 'references' || (at === 1 && BEFORE_A_TABLE.test(word))) return 'table'
    if (word === 'as' && /^(?:try_)?cast$/i.test(callBefore())) return 'type'
    if (word === 'as' && ['select', 'from', 'join'].includes(frame.clause)) return 'new-name'
    const definesColumns = frame.clause === 'table' && stack.length > 1
    const opensList = isSign(before, '(') || isSign(before, ',')
    if (definesColumns && opensList) return 'new-name'
    const namesQuery = word === 'with' || word === 'recursive' || isSign(before, ',')
    if (frame.clause === 'with' && namesQuery) return 'new-name'
    if (isSign(before, '.')) return 'expression'
    if (frame.listsColumns && opensList) return 'column-list'
    const beginsSet = word === 'set' || word === 'update' || isSign(before, ',')
    if (frame.clause === 'set' && beginsSet) return 'column-list'
    const isOperand =
      before.kind === 'name' ||
      before.kind === 'value' ||
      isSign(before, ')') ||
      followsAllColumns(at) ||
      (word !== '' && (!isKeyword(word) || VALUE_WORDS.has(word)))
    if (!isOperand) return 'expression'
    const beforeName = tokens[at - 2]
    const namesColumn = isSign(beforeName, '(') || isSign(beforeName, ',')
    return definesColumns && namesColumn ? 'type' : 'keyword'
  }

  function mayBeNewName({ clause }: Frame, expects: Expected, at: number): boolean {
    const head = tokens[0]?.text.toLowerCase()
    if (expects === 'statement') return false
    if (expects === 'type') return true // there are more than we list
    if (expects === 'table') {
      const isReference = /^references$/i.test(tokens[at - 1]?.text ?? '')
      return head === 'create' && clause === 'table' && !isReference
    }
    if (clause === '' || clause === 'table') return true // within a definition, which is not read here
    if (expects !== 'keyword' || !TAKES_ALIASES.has(clause)) return false
    return !followsAllColumns(at) && !followsAlias(at)
  }

  /** After `orders o` or `count(*) n`, another name cannot follow. */
  function followsAlias(at: number): boolean {
    const [named, alias] = tokens.slice(at - 2, at)
    const isPlain = (token: SqlToken) =>
      token.kind === 'name' || (token.kind === 'word' && !isKeyword(token.text.toLowerCase()))
    if (!named || !alias || !isPlain(alias)) return false
    return isPlain(named) || isSign(named, ')') || /^as$/i.test(named.text)
  }

  function followsAllColumns(at: number): boolean {
    return (
      isSign(tokens[at - 1], '*') && /^(?:select|distinct|[,.])$/i.test(tokens[at - 2]?.text ?? '')
    )
  }

  /** The name before the parenthesis that is being read. */
  function callBefore(): string {
    return tokens[stack.at(-1)!.openedAt - 1]?.text ?? ''
  }

  function qualifierBefore(at: number): string[] {
    const names: string[] = []
    for (let dot = at - 1; isSign(tokens[dot], '.') && isName(tokens[dot - 1]); dot -= 2) {
      names.unshift(nameOfToken(tokens[dot - 1]!))
    }
    return names
  }

  function openParenthesis(frame: Frame, at: number): void {
    // Only SELECT, WITH and VALUES begin a query of their own. Any other parenthesis belongs to the query
    // around it.
    const beginsQuery = /^(?:select|with|values)$/i.test(tokens[at + 1]?.text ?? '')
    const common = frame.clause === 'with' ? commonTableBefore(at) : undefined
    const isTable = frame.expectsTable && beginsQuery
    const before = tokens[at - 1]
    const isLateral = /^lateral$/i.test(before?.text ?? '')
    // A query in WITH, or in FROM without LATERAL, cannot name the tables of the query around it.
    const looksOut =
      common || (isTable && !isLateral) ? frame.query.parent : visibleTo(frame, isTable)
    const opened = newFrame(looksOut)
    opened.openedAt = at
    if (common) {
      opened.common = common
      const columns = opened.query
      commonTables.set(common.name.toLowerCase(), { ...common, columns }) // it may read itself
    }
    opened.wantsAlias = frame.expectsTable
    opened.listsColumns =
      (frame.clause === 'into' && !frame.expectsTable) ||
      /^(?:insert|conflict)$/i.test(before?.text ?? '') || // the INSERT of a MERGE, or ON CONFLICT (id)
      (frame.clause === 'using' && /^using$/i.test(before?.text ?? '')) ||
      (frame.clause === 'set' && (isSign(before, ',') || /^set$/i.test(before?.text ?? '')))
    opened.isQuery = beginsQuery
    if (!beginsQuery) {
      opened.query = frame.query
      opened.joinStart = frame.joinStart
    }
    opened.clause = beginsQuery ? '' : frame.clause
    if (frame.expectsTable && !beginsQuery) {
      opened.expectsTable = true // FROM (a JOIN b …)
      opened.readsList = true
      opened.joinStart = frame.query.tables.length
    }
    frame.expectsTable = false
    if (frame.clause === 'select') frame.item.push(tokens[at]!)
    stack.push(opened)
  }

  /** Reads the name and the columns before a parenthesis such as in `WITH name (a, b) AS NOT MATERIALIZED (`. */
  function commonTableBefore(at: number): Frame['common'] {
    let before = at - 1
    while (/^(?:not|materialized)$/i.test(tokens[before]?.text ?? '')) before--
    if (!/^as$/i.test(tokens[before]?.text ?? '')) return undefined
    before--
    let columnNames: string[] | undefined
    if (isSign(tokens[before], ')')) {
      while (before > 0 && !isSign(tokens[before], '(')) before--
      columnNames = columnNamesAt(before).names
      before--
    }
    const named = tokens[before]
    return named && isName(named) ? { name: nameOfToken(named), columnNames } : undefined
  }

  /**
   * Returns the query with the tables that can be named now: in ON only those since the last comma of FROM,
   * and for LATERAL all that were read so far.
   */
  function visibleTo({ query, clause, joinStart }: Frame, isLateral = false): Query {
    if (isLateral) return { ...query, tables: query.tables.slice() }
    return clause === 'on' ? { ...query, tables: query.tables.slice(joinStart) } : query
  }

  function closeParenthesis(next: number): number {
    if (stack.length === 1) return next
    const closed = stack.pop()!
    endOutputColumn(closed)
    const frame = stack.at(-1)!
    const columns = closed.result ?? closed.query
    if (closed.common) {
      commonTables.set(closed.common.name.toLowerCase(), { ...closed.common, columns })
    }
    if (frame.clause === 'select') frame.item.push(tokens[next - 1]!)
    if (closed.tableFunction !== undefined) {
      const hasNumbers = /^with$/i.test(tokens[next]?.text ?? '') // WITH ORDINALITY
      const path = closed.tableFunction
      const { alias = path.at(-1), end, columnNames = [] } = readAlias(hasNumbers ? next + 2 : next)
      const call = { path, hasNumbers }
      frame.query.tables.push({ path: [], alias, columns: undefined, columnNames, call })
      return end
    }
    if (!closed.wantsAlias || closed.query === frame.query) return next
    const { end, ...named } = readAlias(next)
    frame.query.tables.push({ path: [], ...named, columns })
    return end
  }

  function enterClause(frame: Frame, word: string, at: number): void {
    if (isMadeOnTable && stack.length === 1) {
      if (word === 'using') return // USING names the index method here
      if (word === 'on' && !frame.target) return enterClause(frame, 'into', at)
    }
    if (frame.clause === 'select') endOutputColumn(frame)
    const { parent, tables } = frame.query
    const startOver = (tables: TableRef[]) => {
      frame.query = { parent, tables, output: [] }
      frame.joinStart = 0
    }
    if (word === 'union' || word === 'intersect' || word === 'except') {
      frame.result ??= frame.query
      startOver([])
    } else if (word === 'select' || (word === 'values' && frame.clause === 'into')) {
      // INSERT INTO t SELECT …, CREATE TABLE t AS SELECT …, but not FROM t SELECT …
      const isAfterFrom = ['from', 'join', 'on'].includes(frame.clause)
      if (tables.length > 0 && !(isAfterFrom && frame.query.output.length === 0)) startOver([])
    } else if (word === 'order' && frame.result) {
      // The ORDER BY of a UNION can only name the columns of the whole result.
      startOver([{ path: [], alias: undefined, columns: frame.result }])
    } else if (frame.target && word === 'returning') startOver([frame.target])
    else if (
      frame.target &&
      word === 'on' &&
      /^(?:conflict|duplicate)$/i.test(tokens[at + 1]?.text ?? '')
    ) {
      startOver([frame.target, { ...frame.target, alias: 'excluded' }])
    }
    // "FOR UPDATE", "ON UPDATE" and "DO UPDATE SET" name no table, "extract(… FROM …)" neither.
    const before = tokens[at - 1]?.text.toLowerCase() ?? ''
    if (word === 'update' && /^alter$/i.test(tokens[0]!.text) && before !== 'on') {
      frame.clause = 'set' // ALTER TABLE t UPDATE a = 1
      return
    }
    const isArrayJoin = word === 'join' && before === 'array' // ARRAY JOIN takes columns, not a table
    const namesTable = isArrayJoin
      ? false
      : word === 'join' || word === 'into' || word === 'table'
        ? true
        : word === 'update'
          ? !['for', 'on', 'do', 'key', 'then'].includes(before)
          : word === 'from'
            ? before !== 'distinct' && !/^(?:extract|substring|trim|overlay)$/i.test(callBefore())
            : word === 'using' && !isSign(tokens[at + 1], '(') && frame.clause !== 'order'
    if (word === 'from' && !namesTable) return
    frame.clause = word
    frame.expectsTable = namesTable
    frame.readsList =
      word === 'from' || (word === 'join' && !isArrayJoin) || word === 'using' || word === 'on'
    if (word === 'from' || (word === 'using' && namesTable))
      frame.joinStart = frame.query.tables.length
    frame.listsColumns = false
  }

  function readTable(frame: Frame, at: number): number {
    const path: string[] = []
    let next = at
    let holdsCaret = false
    while (isName(tokens[next])) {
      holdsCaret ||= tokens[next] === caret
      if (tokens[next] === caret && !place) {
        const { query, clause } = frame
        place = {
          query,
          clause,
          commonTables,
          mayBeNewName: mayBeNewName(frame, 'table', next),
          expects: 'table',
          startsValue: false,
          qualifier: path.slice(),
        }
      }
      path.push(nameOfToken(tokens[next++]!))
      if (!isSign(tokens[next], '.')) break
      next++
    }
    frame.expectsTable = false
    if (holdsCaret) return next
    if (isSign(tokens[next], '(') && frame.clause !== 'into') {
      if (!READS_TABLES.has(frame.clause)) return next
      openParenthesis(frame, next)
      const called = stack.at(-1)!
      called.tableFunction = path
      called.query = visibleTo(frame, true) // the arguments can name the tables before it
      return next + 1
    }
    const { end, ...named } = readAlias(next, READS_TABLES.has(frame.clause))
    const table = { path, ...named, columns: undefined }
    if (frame.clause === 'into') frame.target = table
    frame.query.tables.push(table)
    return end
  }

  function readAlias(
    at: number,
    mayListColumns = true,
  ): { alias: string | undefined; columnNames?: readonly string[]; end: number } {
    const hasAs = /^as$/i.test(tokens[at]?.text ?? '') && tokens[at]?.kind === 'word'
    const token = tokens[hasAs ? at + 1 : at]
    const isAlias =
      token !== undefined &&
      token !== caret &&
      isName(token) &&
      (hasAs || token.kind === 'name' || !NOT_AN_ALIAS.has(token.text.toLowerCase()))
    const behind = at + (hasAs ? 2 : 1)
    const listsColumns =
      mayListColumns &&
      (isAlias || hasAs) &&
      isSign(tokens[hasAs && !isAlias ? at + 1 : behind], '(')
    if (!isAlias && !listsColumns) return { alias: undefined, end: at }
    const alias = isAlias ? nameOfToken(token) : undefined
    if (!listsColumns) return { alias, end: behind }
    const { names, end } = columnNamesAt(isAlias ? behind : at + 1)
    return { alias, columnNames: names, end }
  }

  /** The names in a list like `(id, name text)`, and where it ends. */
  function columnNamesAt(open: number): { names: string[]; end: number } {
    const names: string[] = []
    let depth = 0
    let at = open
    for (; at < tokens.length; at++) {
      const token = tokens[at]!
      const isFirst = depth === 1 && (isSign(tokens[at - 1], '(') || isSign(tokens[at - 1], ','))
      if (token === caret) {
        place ??= { ...emptyPlace, expects: isFirst ? 'new-name' : 'type', commonTables }
      }
      if (isSign(token, '(')) depth++
      else if (isSign(token, ')') && --depth === 0) return { names, end: at + 1 }
      else if (isFirst && isName(token)) names.push(nameOfToken(token))
    }
    return { names, end: at }
  }

  function endOutputColumn(frame: Frame): void {
    const { item, query } = frame
    frame.item = []
    const last = item.at(-1)
    if (!last || last === caret || !frame.isQuery) return
    if (last.text === '*' && last.kind === 'sign' && item.length <= 3) {
      query.output.push({ allOf: item.length > 1 ? nameOfToken(item[0]!) : undefined })
    } else query.output.push({ name: outputName(item) })
  }
}

function newFrame(parent: Query | undefined): Frame {
  return {
    query: { parent, tables: [], output: [] },
    result: undefined,
    target: undefined,
    joinStart: 0,
    clause: '',
    expectsTable: false,
    readsList: false,
    wantsAlias: false,
    common: undefined,
    tableFunction: undefined,
    listsColumns: false,
    isQuery: true,
    item: [],
    openedAt: 0,
  }
}

const emptyPlace: Omit<CaretPlace, 'commonTables' | 'isMerge'> = {
  query: newFrame(undefined).query,
  expects: 'statement',
  startsValue: false,
  clause: '',
  qualifier: [],
  mayBeNewName: false,
}

const BEFORE_A_VALUE =
  /^(?:select|distinct|where|and|or|not|on|by|having|when|then|else|in|like|between|returning)$/i

function startsValue(before: SqlToken | undefined): boolean {
  return before?.kind === 'sign' || BEFORE_A_VALUE.test(before?.text ?? '')
}

function isTableModifier(word: string): boolean {
  return ['only', 'lateral', 'if', 'exists', 'not', 'select', 'table', 'concurrently'].includes(
    word,
  )
}

/** Returns the column name of an entry in the select list; empty for a value without a name. */
function outputName(item: readonly SqlToken[]): string {
  const last = item.at(-1)!
  if (isName(last) && !/^end$/i.test(last.text)) return nameOfToken(last)
  const [first, open] = item
  return isSign(last, ')') && isSign(open, '(') && isName(first) ? nameOfToken(first!) : ''
}

export function nameOfToken({ name, text }: SqlToken): string {
  return name ?? text
}

function isName(token: SqlToken | undefined): boolean {
  return token?.kind === 'word' || token?.kind === 'name'
}

function isSign(token: SqlToken | undefined, text: string): boolean {
  return token?.kind === 'sign' && token.text === text
}
