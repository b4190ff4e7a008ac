// How is a query written? Finds its words, the SELECTs within it with their lists, and its tables. Where the columns of
// the result come from is decided in `source-names-in-sql.ts`.

import { SqlPieces } from '../sql/sql-pieces'
import { withPlainBlanks, type SqlReading } from '../sql/sql-reading'

/** Whether the columns may be those of a file, which only DuckDB reads in this way. */
export function readsFile(sql: string, engine: string | undefined): boolean {
  return engine === 'duckdb' && READS_FILE.test(sql)
}

/** Returns undefined for a text that is too long, or nested too deep, to be followed. */
export function readQueryText(
  sql: string,
  engine: string | undefined,
  reading: SqlReading,
): QueryText | undefined {
  if (sql.length > MOST_READ) return undefined
  const cells = new Set<string>()
  const tokens = withoutFileOptions(tokensOf(sql, engine, reading), cells)
  return isNestedTooDeep(tokens) ? undefined : new QueryText(tokens, cells)
}

export interface Token {
  readonly text: string // a quoted name has lost its quotes
  readonly word: string // in lower case; empty for what is no name
  readonly depth: number // of the parentheses and brackets around it; these have the depth outside them
}

function tokensOf(written: string, engine: string | undefined, reading: SqlReading): Token[] {
  const sql = withPlainBlanks(written, reading)
  const pieces = new SqlPieces(sql, reading)
  const tokens: Token[] = []
  let depth = 0
  while (pieces.next()) {
    const { kind, start, end } = pieces
    const text = sql.slice(start, end)
    if (kind === 'quoted') {
      const isName = /^["`[“]/.test(text) && !(engine === 'mysql' && text.startsWith('"'))
      // A string may be an alias too.
      add(isName ? '"' : "'", text.slice(1, -1))
    } else if (kind === 'word') {
      if (text.trim() !== '') add('', text)
    } else if (kind === 'other' && !/\s/.test(text)) {
      if (text === ')' || text === ']') depth--
      tokens.push({ text, word: '', depth })
      if (text === '(' || text === '[') depth++
    }
  }
  return tokens

  function add(quote: string, text: string): void {
    const word = quote === "'" ? '' : text.toLowerCase()
    tokens.push({ text: quote === "'" ? `'${text}` : text, word, depth })
  }
}

/**
 * Functions that read a file have its columns among their options, which may be hundreds. They rename none. The
 * names there are added to `cells`: a view of a CSV file calls its cells c0, c1 and so on.
 */
function withoutFileOptions(tokens: readonly Token[], cells: Set<string>): Token[] {
  const kept: Token[] = []
  let depth: number | undefined // of the call that is left out
  tokens.forEach((token, at) => {
    if (depth !== undefined && (token.depth > depth || token.text !== ')')) {
      if (token.word && tokens[at + 1]?.text === ':') cells.add(token.word)
      return
    }
    depth = undefined
    kept.push(token)
    if (token.text === '(' && READS_FILE.test(`${tokens[at - 1]?.word ?? ''}(`)) depth = token.depth
  })
  return kept
}

const READS_FILE =
  /\b(?:read_\w+|parquet_scan|st_read|sniff_csv)\s*\(|(?<!\bdistinct\s{1,9})\bfrom\s*'/i

/** In characters, including the texts of the views. Following the names of a megabyte would halt the process. */
const MOST_READ = 50_000

/** In parentheses. Each subquery is read within the one around it, so thousands of them would overflow the stack. */
const DEEPEST_READ = 200

function isNestedTooDeep(tokens: readonly Token[]): boolean {
  let depth = 0
  return tokens.some(({ text }) => {
    if (text === '(') depth++
    else if (text === ')' && depth > 0) depth--
    return depth > DEEPEST_READ
  })
}

export interface ListItem {
  readonly start: number
  readonly end: number
  readonly isStar: boolean // stands for any number of columns
}

/** The key of the whole text, which is treated as if it stood in parentheses. */
export const WHOLE = -1

export class QueryText {
  readonly closes = new Map<number, number>() // by the opening parenthesis
  readonly opens = new Map<number, number>() // by the closing one
  readonly around: number[] = [] // of each token, the parenthesis that it stands in
  readonly queries = new Map<number, number[]>() // where their branches begin, by the parenthesis around them
  readonly tables = new Map<string, string>() // by their names and aliases
  readonly tableCalls: number[] = [] // the parentheses of functions that stand for a table

  constructor(
    readonly tokens: readonly Token[],
    /** The names of columns that functions were given for the files that they read. */
    readonly cellsOfFiles: ReadonlySet<string>,
  ) {
    this.#findParentheses()
    tokens.forEach((_, at) => this.#noteQuery(at))
    tokens.forEach((_, at) => this.#noteTable(at))
  }

  /** Returns the parts of a SELECT list that begins here. */
  itemsAt(start: number): ListItem[] {
    const { tokens } = this
    const depth = tokens[start]?.depth ?? 0
    const items: ListItem[] = []
    let from = start
    if (/^(?:distinct|all)$/.test(tokens[from]?.word ?? '')) from++
    if (tokens[from]?.word === 'on') from = (this.closes.get(from + 1) ?? from) + 1
    for (let at = from; ; at++) {
      const token = tokens[at]
      const isEnd =
        !token ||
        token.depth < depth ||
        token.text === ';' ||
        (token.depth === depth &&
          at > from &&
          (ENDS_LIST.test(token.word) || token.word === 'select'))
      if (isEnd || (token.text === ',' && token.depth === depth)) {
        if (at > from) items.push({ start: from, end: at, isStar: this.#isStar(from, at) })
        from = at + 1
      }
      if (isEnd) return items
      if (token.text === '(') at = this.closes.get(at)! - 1
    }
  }

  /** Whether it stands for several columns: `*`, `u.*` and DuckDB's `columns('a.*')`. */
  #isStar(start: number, end: number): boolean {
    const { tokens } = this
    return (
      tokens[start]!.text === '*' ||
      (tokens[end - 1]!.text === '*' && tokens[end - 2]?.text === '.') ||
      tokens
        .slice(start, end)
        .some(({ word }, index) => word === 'columns' && tokens[start + index + 1]?.text === '(')
    )
  }

  /** Returns where the parts of a call begin. */
  partsOf(open: number): number[] {
    const parts = [open + 1]
    const close = this.closes.get(open)!
    for (let at = open + 1; at < close; at++) {
      if (this.tokens[at]!.text === ',' && this.around[at] === open) parts.push(at + 1)
    }
    return parts
  }

  functionAround(at: number): string {
    const open = this.around[at] ?? WHOLE
    return open === WHOLE ? '' : (this.tokens[open - 1]?.word ?? '')
  }

  namesIn(open: number): string[] {
    const list = this.tokens.slice(open + 1, this.closes.get(open))
    return list.map(({ word }) => word).filter((word) => word !== '')
  }

  /** Returns the names that stand beside a query for its columns: `x(a, b)`. */
  listBeside(query: number): string[] {
    if (this.tokens[query + 1]?.word === 'create') return this.#columnsOfView(query + 1)
    const close = this.closes.get(query)!
    const alias = close + (this.tokens[close + 1]?.word === 'as' ? 2 : 1)
    if (this.tokens[alias]?.word && this.tokens[alias + 1]?.text === '(') {
      return this.namesIn(alias + 1)
    }
    let before = query - 1
    while (/^(?:not|materialized)$/.test(this.tokens[before]?.word ?? '')) before--
    if (this.tokens[before]?.word !== 'as' || this.tokens[before - 1]?.text !== ')') return []
    return this.namesIn(this.opens.get(before - 1)!)
  }

  /** `CREATE VIEW x (a, b) AS SELECT …`, on ClickHouse with the types. */
  #columnsOfView(create: number): string[] {
    let open = create
    while (this.tokens[open] && !/^(?:\(|as)$/i.test(this.tokens[open]!.text)) open++
    if (this.tokens[open]?.text !== '(') return []
    const { depth } = this.tokens[open + 1]!
    const list = this.tokens.slice(open, this.closes.get(open))
    return list.flatMap(({ text }, at) =>
      at === 0 || (text === ',' && list[at]!.depth === depth) ? (list[at + 1]?.word ?? '') : [],
    )
  }

  /** Whether it is one of MySQL's `@@version` and `@@global.version`. */
  isVariable(at: number): boolean {
    let before = at - 1
    while (this.tokens[before]?.text === '.') before -= 2
    return this.tokens[before]?.text === '@' && this.tokens[before - 1]?.text === '@'
  }

  #findParentheses(): void {
    const open: number[] = []
    this.tokens.forEach(({ text }, at) => {
      if (text === ')') {
        const start = open.pop() ?? WHOLE
        this.closes.set(start, at)
        this.opens.set(at, start)
      }
      this.around.push(open.at(-1) ?? WHOLE)
      if (text === '(') open.push(at)
    })
    for (const at of open) this.closes.set(at, this.tokens.length)
  }

  #noteQuery(at: number): void {
    const { word } = this.tokens[at]!
    const around = this.around[at]!
    const isFirst = at === around + 1 || this.#joins(at - 1)
    if (word !== 'select' && !(isFirst && /^(?:table|values|from)$/.test(word))) return
    const query = this.#queryOf(around)
    const branches = this.queries.get(query) ?? []
    // DuckDB also takes `FROM people SELECT name`.
    const isSame = word === 'select' && this.tokens[branches.at(-1) ?? at]!.word === 'from'
    if (isSame) branches.pop()
    this.queries.set(query, branches)
    branches.push(at)
  }

  /** `(SELECT …) UNION (SELECT …)` is one query, in the parentheses around both. */
  #queryOf(parenthesis: number): number {
    let query = parenthesis
    while (query !== WHOLE) {
      const isJoined =
        query === 0 ||
        this.tokens[query - 1]!.text === '(' ||
        this.#joins(query - 1) ||
        this.#joins(this.closes.get(query)! + 1)
      if (!isJoined) return query
      query = this.around[query]!
    }
    return query
  }

  /** Whether a UNION, or UNION ALL, ends here. */
  #joins(at: number): boolean {
    const hasKind = /^(?:all|distinct)$/.test(this.tokens[at]?.word ?? '')
    return JOINS_QUERIES.test(this.tokens[hasKind ? at - 1 : at]?.word ?? '')
  }

  #noteTable(at: number): void {
    if (!/^(?:from|join)$/.test(this.tokens[at]!.word)) return
    let isCall = false
    let table = '' // whose alias may follow
    for (let next = at + 1; next < this.tokens.length; next++) {
      const { text, word } = this.tokens[next]!
      if (text === '(') {
        if (next > at + 1 && this.tokens[next - 1]!.word && !this.queries.has(next)) {
          this.tableCalls.push(next)
          isCall = true
        }
        next = this.closes.get(next)!
      } else if (word === '' && text !== '.' && text !== ',') return
      else if (ENDS_LIST.test(word) || /^(?:on|using|join)$/.test(word)) return
      else if (text === ',') isCall = false
      else if (!isCall && word && word !== 'as') {
        // What stands for a function's value is no row.
        const isAlias = this.tokens[next - 1]!.text !== '.' && table !== ''
        if (!isAlias) table = word
        const isAnother = (this.tables.get(word) ?? table) !== table
        this.tables.set(word, isAnother ? '' : table)
      }
      if (text === ',') table = ''
    }
  }
}

const JOINS_QUERIES = /^(?:union|intersect|except|minus)$/
export const ENDS_LIST =
  /^(?:from|into|where|prewhere|group|having|order|limit|union|intersect|except|minus|window|qualify|sample|settings|format|fetch|offset|for)$/

/** The name that an alias gives, which may be written as a text. */
export function nameOf({ text, word }: Token): string {
  return word || (text.startsWith("'") ? text.slice(1).toLowerCase() : '')
}
