// What does the place of the caret see? The tables of its own query and of those around it, with their
// aliases, and what may stand there: a table, a column, or the beginning of a statement.
//
// The statement is unfinished by nature, so nothing here insists on correct SQL.

import type { SqlToken } from './read-tokens'

export interface TableRef {
  readonly path: readonly string[] // schema and name, or the name alone; empty for a subquery
  readonly alias: string | undefined
  readonly columns: Query | undefined // of a subquery
}

/** One SELECT with what it reads from. Queries within it see its tables too. */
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
  | 'insert-columns'
  | 'type'
  | 'new-name'

export interface CaretPlace {
  readonly query: Query
  readonly expects: Expected
  readonly clause: string // the last of FROM, JOIN, ON, WHERE, … before the caret, in lower case
  readonly qualifier: readonly string[] // the names before the dots before the caret
  readonly mayBeNewName: boolean // one that nobody can offer, such as an alias or what the statement makes
  readonly commonTables: ReadonlyMap<string, Query> // WITH name AS (…), by lower-case name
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
    'array not only add drop alter rename restart cascade restrict overriding'
  ).split(' '),
])

const TAKES_ALIASES = new Set(['select', 'from', 'join', 'using', 'update', 'into', 'returning'])

const VALUE_WORDS = new Set(['null', 'true', 'false', 'end', 'current_date', 'current_timestamp'])

interface Frame {
  query: Query
  clause: string
  expectsTable: boolean
  readsList: boolean // commas separate tables
  wantsAlias: boolean // it stands where a table is expected
  commonName: string | undefined // it is the body of WITH name AS
  insertsInto: boolean
  isQuery: boolean // not a call or a list within one
  item: SqlToken[] // of the select list
}

/** `tokens` hold no comments; `caret` stands among them in place of the word that is being written. */
export function placeOfCaret(
  tokens: readonly SqlToken[],
  caret: SqlToken,
  isKeyword: (word: string) => boolean, // in lower case
): CaretPlace {
  const commonTables = new Map<string, Query>()
  const stack: Frame[] = [newFrame(undefined)]
  let place: CaretPlace | undefined
  let i = 0

  while (i < tokens.length) {
    const token = tokens[i]!
    const frame = stack.at(-1)!
    const word = token.kind === 'word' && token !== caret ? token.text.toLowerCase() : ''
    const afterDot = isSign(tokens[i - 1], '.')

    if (token === caret) {
      const expects = expected(frame, i)
      place = {
        query: frame.query,
        expects,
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
    else if (isSign(token, ',') && frame.readsList) frame.expectsTable = true
    else if (frame.clause === 'select') {
      if (isSign(token, ',')) endOutputColumn(frame)
      else frame.item.push(token)
    }
    i++
  }
  while (stack.length > 0) endOutputColumn(stack.pop()!)

  return place ?? { ...emptyPlace, commonTables }

  function expected(frame: Frame, at: number): Expected {
    const before = tokens[at - 1]
    if (!before) return 'statement'
    if (frame.expectsTable) return 'table'
    if (isSign(before, ':') && isSign(tokens[at - 2], ':')) return 'type'
    const word = before.kind === 'word' ? before.text.toLowerCase() : ''
    if (word === 'as' && /^(?:try_)?cast$/i.test(callBefore(at))) return 'type'
    if (word === 'as' && ['select', 'from', 'join'].includes(frame.clause)) return 'new-name'
    const definesColumns = frame.clause === 'table' && stack.length > 1
    const opensList = isSign(before, '(') || isSign(before, ',')
    if (definesColumns && opensList) return 'new-name'
    const namesQuery = word === 'with' || word === 'recursive' || isSign(before, ',')
    if (frame.clause === 'with' && namesQuery) return 'new-name'
    if (isSign(before, '.')) return 'expression'
    if (frame.insertsInto && opensList) return 'insert-columns'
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
    if (expects === 'table') return head === 'create' && clause === 'table'
    if (clause === '' || clause === 'table') return true // of a definition, which is not read here
    return expects === 'keyword' && TAKES_ALIASES.has(clause) && !followsAllColumns(at)
  }

  function followsAllColumns(at: number): boolean {
    return (
      isSign(tokens[at - 1], '*') && /^(?:select|distinct|[,.])$/i.test(tokens[at - 2]?.text ?? '')
    )
  }

  /** The name before the parenthesis in which this token stands. */
  function callBefore(at: number): string {
    let depth = 0
    for (let before = at - 1; before > 0; before--) {
      if (isSign(tokens[before], ')')) depth++
      else if (isSign(tokens[before], '(') && depth-- === 0) return tokens[before - 1]!.text
    }
    return ''
  }

  function qualifierBefore(at: number): string[] {
    const names: string[] = []
    for (let dot = at - 1; isSign(tokens[dot], '.') && isName(tokens[dot - 1]); dot -= 2) {
      names.unshift(tokens[dot - 1]!.text)
    }
    return names
  }

  function openParenthesis(frame: Frame, at: number): void {
    const opened = newFrame(frame.query)
    let before = at - 1
    while (/^(?:not|materialized)$/i.test(tokens[before]?.text ?? '')) before--
    if (/^as$/i.test(tokens[before]?.text ?? '') && frame.clause === 'with') {
      before--
      if (isSign(tokens[before], ')')) while (before > 0 && !isSign(tokens[before--], '('));
      opened.commonName = tokens[before]?.text
    }
    opened.wantsAlias = frame.expectsTable
    opened.insertsInto = frame.clause === 'into' && !frame.expectsTable
    // A call or a comparison goes on with the query around it; only SELECT begins one of its own.
    const next = tokens[at + 1]
    const beginsQuery = /^(?:select|with|values)$/i.test(next?.text ?? '')
    opened.isQuery = beginsQuery
    if (!beginsQuery) opened.query = frame.query
    opened.clause = beginsQuery ? '' : frame.clause
    if (frame.expectsTable && !beginsQuery) {
      opened.expectsTable = true // FROM (a JOIN b …)
      opened.readsList = true
    }
    frame.expectsTable = false
    if (frame.clause === 'select') frame.item.push(tokens[at]!)
    stack.push(opened)
  }

  function closeParenthesis(next: number): number {
    if (stack.length === 1) return next
    const closed = stack.pop()!
    endOutputColumn(closed)
    const frame = stack.at(-1)!
    if (closed.commonName) commonTables.set(closed.commonName.toLowerCase(), closed.query)
    if (frame.clause === 'select') frame.item.push(tokens[next - 1]!)
    if (!closed.wantsAlias || closed.query === frame.query) return next
    const { alias, end } = readAlias(next)
    frame.query.tables.push({ path: [], alias, columns: closed.query })
    return end
  }

  function enterClause(frame: Frame, word: string, at: number): void {
    if (frame.clause === 'select') endOutputColumn(frame)
    if (word === 'union' || word === 'intersect' || word === 'except') {
      frame.query = { parent: frame.query.parent, tables: [], output: frame.query.output }
    }
    // "FOR UPDATE", "ON UPDATE" and "DO UPDATE SET" name no table, "extract(… FROM …)" neither.
    const before = tokens[at - 1]?.text.toLowerCase() ?? ''
    const namesTable =
      word === 'join' || word === 'into' || word === 'table'
        ? true
        : word === 'update'
          ? !['for', 'on', 'do', 'key', 'then'].includes(before)
          : word === 'from'
            ? before !== 'distinct' && !/^(?:extract|substring|trim|overlay)$/i.test(callBefore(at))
            : word === 'using' && !isSign(tokens[at + 1], '(') && frame.clause !== 'order'
    if (word === 'from' && !namesTable) return
    frame.clause = word
    frame.expectsTable = namesTable
    frame.readsList = word === 'from' || word === 'join' || word === 'using' || word === 'on'
    frame.insertsInto = false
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
          ...{ query, clause, commonTables, mayBeNewName: mayBeNewName(frame, 'table', next) },
          expects: 'table',
          qualifier: path.slice(),
        }
      }
      path.push(tokens[next++]!.text)
      if (!isSign(tokens[next], '.')) break
      next++
    }
    frame.expectsTable = false
    if (holdsCaret) return next
    if (isSign(tokens[next], '(') && frame.clause !== 'into') return next // a function
    const { alias, end } = readAlias(next)
    frame.query.tables.push({ path, alias, columns: undefined })
    return end
  }

  function readAlias(at: number): { alias: string | undefined; end: number } {
    const hasAs = /^as$/i.test(tokens[at]?.text ?? '') && tokens[at]?.kind === 'word'
    const token = tokens[hasAs ? at + 1 : at]
    const isAlias =
      token !== undefined &&
      token !== caret &&
      isName(token) &&
      (hasAs || token.kind === 'name' || !NOT_AN_ALIAS.has(token.text.toLowerCase()))
    return isAlias
      ? { alias: token.text, end: at + (hasAs ? 2 : 1) }
      : { alias: undefined, end: at }
  }

  function endOutputColumn(frame: Frame): void {
    const { item, query } = frame
    frame.item = []
    const last = item.at(-1)
    if (!last || last === caret || !frame.isQuery) return
    if (last.text === '*' && last.kind === 'sign' && item.length <= 3) {
      query.output.push({ allOf: item.length > 1 ? item[0]!.text : undefined })
    } else if (isName(last) && !/^end$/i.test(last.text)) query.output.push({ name: last.text })
  }
}

function newFrame(parent: Query | undefined): Frame {
  return {
    query: { parent, tables: [], output: [] },
    clause: '',
    expectsTable: false,
    readsList: false,
    wantsAlias: false,
    commonName: undefined,
    insertsInto: false,
    isQuery: true,
    item: [],
  }
}

const emptyPlace: Omit<CaretPlace, 'commonTables'> = {
  query: newFrame(undefined).query,
  expects: 'statement',
  clause: '',
  qualifier: [],
  mayBeNewName: false,
}

function isTableModifier(word: string): boolean {
  return ['only', 'lateral', 'if', 'exists', 'not', 'select', 'table', 'concurrently'].includes(
    word,
  )
}

function isName(token: SqlToken | undefined): boolean {
  return token?.kind === 'word' || token?.kind === 'name'
}

function isSign(token: SqlToken | undefined, text: string): boolean {
  return token?.kind === 'sign' && token.text === text
}
