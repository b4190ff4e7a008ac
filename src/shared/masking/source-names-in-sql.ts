// From which columns of tables do the values of a result come? Servers do not say so for a UNION or a subquery, some
// not for an alias, and for a view they name its own column. So the names are followed through the statement's text.
// This decides what a model may see: what the text does not explain may come from any column that was read.

import { isSqlEngine } from '../engines/engine-caps'
import {
  NO_COLUMN,
  type ColumnMeta,
  type ColumnSource,
  type QueryResult,
} from '../results/query-result'
import { isPostgres } from '../sql/function-calls'
import { isReservedWord } from '../sql/reserved-words'
import { SqlPieces } from '../sql/sql-pieces'
import { sqlReading, withPlainBlanks, type SqlReading } from '../sql/sql-reading'
import { holdsValue, namesSecret } from './sensitive-name'

/** What a statement uses of the database, as far as it was looked up. */
export interface UsedObjects {
  readonly definitions: readonly UsedDefinition[]
  readonly tables: readonly UsedTable[]
}

/** A view or a function of the database that a statement uses, whose text names the columns behind it. */
export interface UsedDefinition {
  readonly name: string
  readonly text: string | undefined // undefined when the account may not read it
  /** Of a function: the columns that it returns. */
  readonly returns?: readonly string[] | undefined
}

/** A table or a view. Those of one name in several schemas are one. */
export interface UsedTable {
  readonly name: string
  readonly columns: readonly string[] // in their order
  readonly isOnly: boolean // no other schema has a table of this name
  readonly isSystem?: boolean
  /** A table of the system that may repeat the values of others, under names of its own. */
  readonly repeatsOthers?: boolean
}

/** Without `used`, a name that the text does not explain counts as a column of a table. */
export function withSourceNames<Result extends Pick<QueryResult, 'columns'>>(
  sql: string,
  result: Result,
  engine?: string,
  used?: UsedObjects,
): Result {
  const reading = sqlReading(engine)
  const named = withSourcesAs(reading, sql, result, engine, used)
  if (!isPostgres(engine) || !sql.includes("\\'")) return named
  // The server may have been told to take the backslash for an escape: then the texts end elsewhere.
  const backslashes = reading.backslashes === '' ? "'" : ''
  const other = withSourcesAs({ ...reading, backslashes }, sql, result, engine, used)
  const columns = named.columns.map(({ sources = [], ...column }, index) => ({
    ...column,
    sources: [...sources, ...(other.columns[index]!.sources ?? [])],
  }))
  return { ...named, columns }
}

function withSourcesAs<Result extends Pick<QueryResult, 'columns'>>(
  reading: SqlReading,
  sql: string,
  result: Result,
  engine: string | undefined,
  used: UsedObjects | undefined,
): Result {
  const { definitions = [] } = used ?? {}
  const views = definitions.filter(({ returns }) => returns === undefined)
  const text = sql + views.map((view) => `\n;(${view.text ?? ''}\n)`).join('')
  const isOpen = views.some((view) => view.text === undefined)
  const cellsOfFiles = new Set<string>()
  const tokens =
    text.length > MOST_READ
      ? undefined
      : withoutFileOptions(tokensOf(text, engine, reading), cellsOfFiles)
  if (!tokens || isNestedTooDeep(tokens)) {
    const columns = result.columns.map((column) => ({ ...column, sources: [{ name: SECRET }] }))
    return { ...result, columns }
  }
  if (!READS.test(tokens[0]?.text ?? '')) return result
  const sources = new Sources(tokens, engine, used, cellsOfFiles, READS_FILE.test(sql))
  const secretsNamed = tokens.flatMap(({ text }) =>
    text.startsWith("'") && namesSecret(text) ? text.slice(1) : [],
  )
  const columns = result.columns.map(({ sources: _, ...column }, index) => {
    const found = sources.of(column, index, result.columns.length)
    if (isOpen) found.push({ name: SECRET, use: 'computed' }) // numbers and dates stay readable
    if (sources.isFromNoColumn(index, result.columns.length)) {
      return { ...column, sources: [{ name: NO_COLUMN, use: 'computed' as const }] }
    }
    // `SELECT value FROM settings WHERE name = 'smtp_password'` names its value outside of the columns.
    if ([column.name, ...found.map(({ name }) => name)].some(holdsValue)) {
      found.push(...secretsNamed.map((name) => ({ name, use: 'computed' as const })))
    }
    const others = found.filter(({ name, use }) => use !== undefined || name !== column.name)
    return others.length > 0 ? { ...column, sources: others } : column
  })
  return { ...result, columns }
}

/** Other statements, such as SHOW and DESCRIBE, tell about the structure. */
const READS = /^(?:select|with|from|values|table|pivot|unpivot|\()$/i

/** Stands for the columns of which nothing is known. */
const SECRET = 'secret'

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

/** A column that a value of the result may come from. */
interface Source {
  readonly name: string
  readonly isComputed: boolean // the value is computed from the column, not copied
  /** A part of a document, or a word of a function's body: it need not be a column of a table. */
  readonly isWord?: true
}

/** Stands for any column of a table, where the text does not say which. */
const ANY_COLUMN: Source = { name: '*', isComputed: false }

interface Token {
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

const READS_FILE = /\b(?:read_\w+|parquet_scan|st_read|sniff_csv)\s*\(|\bfrom\s*'/i

/** One SELECT, TABLE or VALUES. A query with a UNION has several of them. */
interface Branch {
  readonly items: readonly Item[]
  readonly isOpen: boolean // a star, or a table, whose columns nobody can count here
}

interface Item {
  readonly name: string // in lower case; empty without one
  readonly sources: readonly Source[]
  readonly isStar?: true // stands for any number of columns
}

/** The key of the whole text, which is treated as if it stood in parentheses. */
const WHOLE = -1

class Sources {
  readonly #closes = new Map<number, number>() // by the opening parenthesis
  readonly #opens = new Map<number, number>() // by the closing one
  readonly #around: number[] = [] // of each token, the parenthesis that it stands in
  readonly #queries = new Map<number, number[]>() // where their branches begin, by the parenthesis around them
  readonly #branches = new Map<number, readonly Branch[]>()
  readonly #tables = new Map<string, string>() // by their names and aliases
  readonly #tableCalls: number[] = [] // the parentheses of functions that stand for a table
  readonly #named = new Map<string, Source[]>()
  readonly #functions = new Set<string>() // of the database
  /** The columns of the database's tables; undefined where there are several of one name. */
  readonly #stored = new Map<string, readonly string[] | undefined>()
  readonly #columns = new Set<string>() // of all these tables, in lower case
  readonly #views: ReadonlySet<string>
  #queryNames: ReadonlySet<string> | undefined
  #lists = 0 // of names that no SELECT gives
  #pivoted: Source[] | undefined // where the columns come from that a PIVOT adds

  constructor(
    private readonly tokens: readonly Token[],
    private readonly engine: string | undefined,
    private readonly used: UsedObjects | undefined,
    cellsOfFiles: ReadonlySet<string>,
    private readonly readsFile: boolean,
  ) {
    const { definitions = [], tables = [] } = used ?? {}
    for (const { name, columns, isOnly, repeatsOthers } of tables) {
      this.#stored.set(name, isOnly ? columns : undefined)
      for (const column of columns) {
        this.#columns.add(column.toLowerCase())
        if (repeatsOthers) this.#name(column, [{ name: SECRET, isComputed: true, isWord: true }])
      }
    }
    for (const cell of cellsOfFiles) this.#columns.add(cell)
    this.#views = new Set(definitions.map(({ name }) => name.toLowerCase()))
    for (const { name, text, returns } of definitions) {
      if (!returns) continue
      this.#functions.add(name.toLowerCase())
      const sources = sourcesInBody(text)
      for (const column of [name, ...returns]) this.#name(column, sources)
    }
    this.#findParentheses()
    tokens.forEach((_, at) => this.#noteQuery(at))
    tokens.forEach((_, at) => this.#noteTable(at))
    tokens.forEach((_, at) => this.#noteAlias(at))
    tokens.forEach((_, at) => this.#noteList(at))
    tokens.forEach((_, at) => this.#notePivot(at))
    for (const query of this.#queries.keys()) this.#noteNames(query)
    for (const call of this.#tableCalls) this.#noteTableCall(call)
  }

  /** Returns the sources of a column of the result, also those behind its other names. */
  of({ name, sourceName }: ColumnMeta, index: number, count: number): ColumnSource[] {
    const isPivoted = this.#pivoted !== undefined && !this.#columns.has(name.toLowerCase())
    const own: readonly Source[] = isPivoted ? this.#pivoted! : [{ name, isComputed: false }]
    const direct = this.#queries.has(WHOLE) ? this.#atOrNamed(name.toLowerCase(), index, count) : []
    const isExplained = direct !== undefined && this.#queries.has(WHOLE)
    const left: Source[] = [
      ...(direct ?? []),
      ...(this.#named.get(name.toLowerCase()) ?? (isExplained ? [] : own)),
      ...(sourceName === undefined ? [] : [{ name: sourceName, isComputed: false }]),
    ].reverse()
    const found = new Map<string, ColumnSource>()
    const add = (source: string, use?: ColumnSource['use']) =>
      found.set(`${source} ${use}`, { name: source, ...(use && { use }) })
    const seen = new Set<string>()
    for (let source = left.pop(); source; source = left.pop()) {
      const { isComputed, isWord } = source
      const lower = source.name.toLowerCase()
      const key = `${lower} ${isComputed}`
      if (seen.has(key)) continue
      seen.add(key)
      const behind = this.#named.get(lower)
      const isColumn = !this.used || this.readsFile || this.#columns.has(lower)
      if (!behind && !isColumn && this.#isWordOfSql(lower)) continue
      const isKnown = behind !== undefined || isColumn || isWord === true
      if (source !== ANY_COLUMN) add(source.name, isComputed ? 'computed' : undefined)
      if (!isKnown || source === ANY_COLUMN) {
        for (const column of this.#everyColumn()) add(column, isComputed ? 'computed' : 'possible')
      }
      for (const next of (behind ?? []).toReversed()) {
        left.push(
          next === ANY_COLUMN ? next : { ...next, isComputed: isComputed || next.isComputed },
        )
      }
    }
    return [...found.values()]
  }

  /** Whether the text itself shows that the value is none of a column, such as a count. */
  isFromNoColumn(index: number, count: number): boolean {
    const branches = this.#queries.has(WHOLE) ? this.#branchesOf(WHOLE) : []
    return (
      branches.length > 0 &&
      this.#pivoted === undefined &&
      branches.every(({ items, isOpen }) => {
        const isCounted = !isOpen && items.length === count && !items.some(({ isStar }) => isStar)
        return isCounted && items[index]!.sources.every(({ name }) => this.#namesCount(name))
      })
    )
  }

  /** Whether a subquery gives this name to a value that comes from no column, and no table has such a column. */
  #namesCount(name: string): boolean {
    const lower = name.toLowerCase()
    const areTablesKnown = this.used !== undefined && this.used.tables.length > 0
    return areTablesKnown && !this.#columns.has(lower) && this.#named.get(lower)?.length === 0
  }

  #isWordOfSql(name: string): boolean {
    const engine = isSqlEngine(this.engine) ? this.engine : 'postgres'
    return /^[\d$]/.test(name) || WORDS.has(name) || isReservedWord(name, engine)
  }

  /** Without the tables, nobody knows whether one of them holds secrets. */
  #everyColumn(): Iterable<string> {
    if (!this.used || this.readsFile) return [SECRET]
    const repeatsOthers = this.used.tables.some((table) => table.repeatsOthers)
    return repeatsOthers ? [...this.#columns, SECRET] : this.#columns
  }

  /**
   * Returns the sources of the item at this place, unless the name belongs to another item. Undefined when a star
   * stands there. Computed items have no name here, but get one from the server.
   */
  #atOrNamed(name: string, index: number, count: number): Source[] | undefined {
    const items = this.#branchesOf(WHOLE)[0]?.items ?? []
    const isElsewhere = items[index]?.name !== name && items.some((item) => item.name === name)
    return isElsewhere ? [] : this.#at(WHOLE, index, count)
  }

  #findParentheses(): void {
    const open: number[] = []
    this.tokens.forEach(({ text }, at) => {
      if (text === ')') {
        const start = open.pop() ?? WHOLE
        this.#closes.set(start, at)
        this.#opens.set(at, start)
      }
      this.#around.push(open.at(-1) ?? WHOLE)
      if (text === '(') open.push(at)
    })
    for (const at of open) this.#closes.set(at, this.tokens.length)
  }

  #noteQuery(at: number): void {
    const { word } = this.tokens[at]!
    const around = this.#around[at]!
    const isFirst = at === around + 1 || this.#joins(at - 1)
    if (word !== 'select' && !(isFirst && /^(?:table|values|from)$/.test(word))) return
    const query = this.#queryOf(around)
    const branches = this.#queries.get(query) ?? []
    // DuckDB also takes `FROM people SELECT name`.
    const isSame = word === 'select' && this.tokens[branches.at(-1) ?? at]!.word === 'from'
    if (isSame) branches.pop()
    this.#queries.set(query, branches)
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
        this.#joins(this.#closes.get(query)! + 1)
      if (!isJoined) return query
      query = this.#around[query]!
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
        if (next > at + 1 && this.tokens[next - 1]!.word && !this.#queries.has(next)) {
          this.#tableCalls.push(next)
          isCall = true
        }
        next = this.#closes.get(next)!
      } else if (word === '' && text !== '.' && text !== ',') return
      else if (ENDS_LIST.test(word) || /^(?:on|using|join)$/.test(word)) return
      else if (text === ',') isCall = false
      else if (!isCall && word && word !== 'as') {
        // What stands for a function's value is no row.
        const isAlias = this.tokens[next - 1]!.text !== '.' && table !== ''
        if (!isAlias) table = word
        const isAnother = (this.#tables.get(word) ?? table) !== table
        this.#tables.set(word, isAnother ? '' : table)
      }
      if (text === ',') table = ''
    }
  }

  /** The names of `ARRAY JOIN [password] AS x`, and of ClickHouse's `WITH upper(password) AS x`. */
  #noteList(at: number): void {
    const isList =
      this.tokens[at]!.word === 'with' ||
      (this.tokens[at]!.word === 'join' && this.tokens[at - 1]?.word === 'array')
    // Of more, the names stay unexplained, and are masked.
    if (!isList || ++this.#lists > MOST_LISTS) return
    for (const { name, sources } of this.#readList(at + 1).items) {
      if (name && sources.length > 0) this.#name(name, sources)
    }
  }

  /** `PIVOT orders ON status USING sum(total)`, and `PIVOT (sum(total) FOR status IN ('open'))`. */
  #notePivot(at: number): void {
    const { word, depth } = this.tokens[at]!
    if (!/^pivot(?:_wider)?$/.test(word)) return
    let list = at + 1
    if (this.tokens[list]?.text !== '(' || this.#queries.has(list)) {
      while (
        this.tokens[list] &&
        this.tokens[list]!.depth >= depth &&
        this.tokens[list]!.word !== 'using'
      )
        list++
    }
    const hasList = this.tokens[list]?.text === '(' || this.tokens[list]?.word === 'using'
    const { items } = hasList ? this.#readList(list + 1) : { items: [] } // without a list, it counts
    this.#pivoted = [...(this.#pivoted ?? []), ...items.flatMap(({ sources }) => sources)]
  }

  /** `password AS p` and `password p`, wherever they stand, also in `* REPLACE (password AS p)`. */
  #noteAlias(at: number): void {
    const isWritten = this.tokens[at + 1]?.word === 'as'
    const alias = this.tokens[at + (isWritten ? 2 : 1)]
    const { text, word } = this.tokens[at]!
    const name = alias && nameOf(alias)
    if (!name || alias.text === text || /^(?:as|select|distinct|all)$/.test(word)) return
    if (!isWritten && (ENDS_LIST.test(name) || NO_ALIAS.test(name))) return
    if (this.#tables.get(name) === (this.#tables.get(word) ?? word)) return // of a table
    if (/cast$/.test(this.#functionAround(at)) || this.tokens[at - 1]?.text === ':') return // a type
    if (this.#isVariable(at)) return
    if (word !== '' && !this.#columns.has(word) && this.#isWordOfSql(word)) return
    if (word !== '') this.#name(name, [{ name: text, isComputed: false }])
    else if (text === ')' && isWritten) {
      const open = this.#opens.get(at)!
      const hasFunction = Boolean(this.tokens[open - 1]?.word)
      this.#name(name, this.#sourcesIn(hasFunction ? open - 1 : open, at + 1))
    }
  }

  /** The names that a query gives its columns, and those of the list beside it: `x(p)`. */
  #noteNames(query: number): void {
    const [first] = this.#branchesOf(query)
    first?.items.forEach(({ name, sources, isStar }, index) => {
      if (name && !isStar) this.#name(name, this.#at(query, index) ?? sources)
    })
    if (query === WHOLE) return
    this.#listBeside(query).forEach((name, index) => {
      this.#name(name, this.#at(query, index) ?? [ANY_COLUMN])
    })
  }

  /** `jsonb_each(to_jsonb(c)) AS e(k, v)`: each column may be any of the values that went in. */
  #noteTableCall(open: number): void {
    const close = this.#closes.get(open)!
    const found = close - open > LONGEST_CALL ? [ANY_COLUMN] : this.#sourcesIn(open + 1, close)
    const called = this.tokens[open - 1]!.word
    if (PRAGMA.test(called)) {
      for (const column of COLUMNS_OF_PRAGMAS) this.#columns.add(column)
      return
    }
    if (this.#functions.has(called)) found.push({ name: called, isComputed: true })
    if (LISTS_FIELDS.test(called)) found.push(FIELD)
    const sources = found.map((source) =>
      source === ANY_COLUMN ? source : { ...source, isComputed: true },
    )
    let alias = close + 1
    if (this.tokens[alias]?.word === 'with') alias += 2 // WITH ORDINALITY
    if (this.tokens[alias]?.word === 'as') alias++
    const inside = this.tokens.slice(open + 1, Math.min(close, open + LONGEST_CALL))
    const columns = inside.findIndex(({ word }) => word === 'columns')
    const list = this.tokens[alias + 1]?.text === '(' ? this.#closes.get(alias + 1)! : alias
    const names = [
      this.tokens[open - 1]!.word,
      ...['key', 'value', 'atom', 'ordinality'],
      this.tokens[alias]?.word ?? '',
      ...this.tokens.slice(alias + 1, Math.min(list, alias + LONGEST_CALL)).map(({ word }) => word),
      ...(columns < 0 ? [] : inside.slice(columns + 1).map(({ word }) => word)),
    ]
    for (const name of names) {
      if (name && !ENDS_LIST.test(name) && !NO_ALIAS.test(name)) this.#name(name, sources)
    }
  }

  #listBeside(query: number): string[] {
    if (this.tokens[query + 1]?.word === 'create') return this.#columnsOfView(query + 1)
    const close = this.#closes.get(query)!
    const alias = close + (this.tokens[close + 1]?.word === 'as' ? 2 : 1)
    if (this.tokens[alias]?.word && this.tokens[alias + 1]?.text === '(') {
      return this.#namesIn(alias + 1)
    }
    let before = query - 1
    while (/^(?:not|materialized)$/.test(this.tokens[before]?.word ?? '')) before--
    if (this.tokens[before]?.word !== 'as' || this.tokens[before - 1]?.text !== ')') return []
    return this.#namesIn(this.#opens.get(before - 1)!)
  }

  /** `CREATE VIEW x (a, b) AS SELECT …`, on ClickHouse with the types. */
  #columnsOfView(create: number): string[] {
    let open = create
    while (this.tokens[open] && !/^(?:\(|as)$/i.test(this.tokens[open]!.text)) open++
    if (this.tokens[open]?.text !== '(') return []
    const { depth } = this.tokens[open + 1]!
    const list = this.tokens.slice(open, this.#closes.get(open))
    return list.flatMap(({ text }, at) =>
      at === 0 || (text === ',' && list[at]!.depth === depth) ? (list[at + 1]?.word ?? '') : [],
    )
  }

  #namesIn(open: number): string[] {
    const list = this.tokens.slice(open + 1, this.#closes.get(open))
    return list.map(({ word }) => word).filter((word) => word !== '')
  }

  #name(name: string, sources: readonly Source[]): void {
    const others = sources.filter((source) => source.name.toLowerCase() !== name.toLowerCase())
    if (others.length === 0 && sources.length > 0) return // a name explains nothing about itself
    const known = this.#named.get(name.toLowerCase()) ?? []
    for (const source of others) known.push(source)
    this.#named.set(name.toLowerCase(), known)
  }

  /**
   * Returns the sources of one column of a query, from all its branches. Undefined where a star stands for it.
   * `count` is the number of columns, where it is known.
   */
  #at(query: number, index: number, count?: number): Source[] | undefined {
    const branches = this.#branchesOf(query)
    const found = branches.map(({ items, isOpen }) => {
      const star = items.findIndex(({ isStar }) => isStar)
      if (star < 0) return isOpen ? undefined : (items[index]?.sources ?? [])
      if (index < star) return items[index]!.sources
      const fromEnd = count === undefined ? Infinity : count - index
      const hasOneStar = items.findLastIndex(({ isStar }) => isStar) === star
      return hasOneStar && fromEnd < items.length - star ? items.at(-fromEnd)!.sources : undefined
    })
    if (found.every((sources) => sources === undefined) && branches.length === 1) return undefined
    return found.flatMap((sources) => sources ?? [ANY_COLUMN])
  }

  #branchesOf(query: number): readonly Branch[] {
    let branches = this.#branches.get(query)
    if (!branches) {
      this.#branches.set(query, []) // while they are read
      branches = this.#queries.get(query)!.flatMap((start) => this.#read(start))
      this.#branches.set(query, branches)
    }
    return branches
  }

  #read(start: number): Branch[] {
    const { word } = this.tokens[start]!
    if (word === 'select') return [this.#readList(start + 1)]
    if (word !== 'values') return [{ items: [], isOpen: true }]
    const rows: Branch[] = []
    for (let open = start + 1; this.tokens[open]?.text === '(';) {
      rows.push(this.#readList(open + 1))
      open = this.#closes.get(open)! + 2
    }
    return rows
  }

  #readList(start: number): Branch {
    const depth = this.tokens[start]?.depth ?? 0
    const items: Item[] = []
    const stars: { readonly at: number; readonly end: number; readonly isAlone: boolean }[] = []
    let from = start
    if (/^(?:distinct|all)$/.test(this.tokens[from]?.word ?? '')) from++
    if (this.tokens[from]?.word === 'on') from = (this.#closes.get(from + 1) ?? from) + 1
    for (let at = from; ; at++) {
      const token = this.tokens[at]
      const isEnd =
        !token ||
        token.depth < depth ||
        token.text === ';' ||
        (token.depth === depth &&
          at > from &&
          (ENDS_LIST.test(token.word) || token.word === 'select'))
      if (isEnd || (token.text === ',' && token.depth === depth)) {
        if (at > from) {
          const last = this.tokens[at - 1]!
          const isQualified = last.text === '*' && this.tokens[at - 2]?.text === '.'
          const isStar =
            this.tokens[from]!.text === '*' ||
            isQualified ||
            this.tokens.slice(from, at).some(({ word }, index) => {
              return word === 'columns' && this.tokens[from + index + 1]?.text === '('
            })
          if (isStar) {
            stars.push({ at: items.length, end: at, isAlone: at === from + 1 || isQualified })
          }
          items.push({ ...this.#readItem(from, at), ...(isStar && { isStar }) })
        }
        from = at + 1
      }
      if (isEnd) break
      if (token.text === '(') at = this.#closes.get(at)! - 1
    }
    // A list of thousands of stars is not written to be understood.
    for (const { at, end, isAlone } of stars.length > MOST_STARS ? [] : stars.reverse()) {
      const isQualified = this.tokens[end - 2]?.text === '.'
      const table = isQualified ? this.tokens[end - 3]!.word : this.#onlyTable(end, depth)
      const columns = isAlone ? this.#columnsBehind(table) : undefined
      if (columns) items.splice(at, 1, ...columns.map(asItem))
    }
    return { items, isOpen: items.some(({ isStar }) => isStar) }
  }

  /** The table of a list that ends here, if the query reads no other. */
  #onlyTable(listEnd: number, depth: number): string | undefined {
    let at = listEnd
    while (this.tokens[at] && this.tokens[at]!.depth >= depth && this.tokens[at]!.word !== 'from')
      at++
    if (this.tokens[at]?.depth !== depth) return undefined
    let table = ''
    for (at++; ; at++) {
      const { text, word, depth: deep = depth } = this.tokens[at] ?? { text: ';', word: '' }
      if (deep < depth || text === ';' || ENDS_LIST.test(word)) return table
      if (text !== '.' && (word === '' || /^(?:on|using|join|pivot|unpivot)$/.test(word)))
        return undefined
      if (table === '' || this.tokens[at - 1]!.text === '.') table = word
    }
  }

  /** The columns of a table that a star stands for, in their order. */
  #columnsBehind(name: string | undefined): readonly string[] | undefined {
    const table = name && (this.#tables.get(name) ?? name)
    if (!table || this.#isQueryName(table)) return undefined
    return this.#stored.get(table)
  }

  /** Whether `WITH x AS (…)` hides the table of this name. */
  #isQueryName(name: string): boolean {
    this.#queryNames ??= new Set(
      this.tokens.flatMap(({ word }, at) => {
        let next = at + 1
        if (this.tokens[next]?.text === '(') next = this.#closes.get(next)! + 1
        if (word === '' || this.tokens[next]?.word !== 'as') return []
        while (/^(?:as|not|materialized)$/.test(this.tokens[next]?.word ?? '')) next++
        return this.tokens[next]?.text === '(' ? word : []
      }),
    )
    return this.#queryNames.has(name)
  }

  #readItem(start: number, end: number): Item {
    const last = this.tokens[end - 1]!
    const before = this.tokens[end - 2]
    const isWritten = end - start > 2 && before?.word === 'as'
    const isAlias =
      end - start > 1 &&
      !!nameOf(last) &&
      (isWritten || before!.word !== '' || /^[)\]']/.test(before!.text))
    const sources = this.#sourcesIn(start, isAlias ? end - (isWritten ? 2 : 1) : end)
    return { name: nameOf(last), sources }
  }

  /** Returns the columns that the value of an expression may come from, as far as its text tells. */
  #sourcesIn(start: number, end: number): Source[] {
    const found: Source[] = []
    const lookedUp: Source[] = []
    const isLookup =
      LOOKS_UP.test(this.tokens[start]?.word ?? '') && this.#closes.get(start + 1) === end - 1
    let isComputed = false
    let hasOperator = false
    let hasRow = false
    for (let at = start; at < end; at++) {
      const { text, word, depth } = this.tokens[at]!
      const next = this.tokens[at + 1]?.text
      if (next === '(' && (/^(?:over|filter)$/.test(word) || SUMS_UP.test(word))) {
        at = this.#closes.get(at + 1)!
      } else if (text === '(' && this.#queries.has(at)) {
        found.push(
          ...this.#branchesOf(at).flatMap(({ items, isOpen }) =>
            isOpen ? [ANY_COLUMN] : items.flatMap(({ sources }) => sources),
          ),
        )
        at = this.#closes.get(at)!
      } else if (word === 'when') {
        // The condition of a CASE is no part of its value.
        while (at < end && !(this.tokens[at]!.word === 'then' && this.tokens[at]!.depth === depth))
          at++
        isComputed = true
      } else if (text === ':' && next === ':') {
        at += 2 // the type of a cast
      } else if (word === 'as') {
        at++
      } else if (text === '*') {
        const isStar = /^[(.,]$/.test(this.tokens[at - 1]?.text ?? '')
        if (isStar && at > start) found.push(ANY_COLUMN)
        isComputed ||= !isStar
      } else if (word === '') {
        if (this.#beginsVariable(at)) found.push({ name: SECRET, isComputed: true, isWord: true })
        hasOperator ||= /^[-+/%|&<>=!~^]/.test(text)
        isComputed ||= hasOperator
        if (text.startsWith("'") && this.#isPath(at)) {
          const names = text.match(/[\p{L}_][\p{L}\p{N}_-]*/gu) ?? []
          found.push(...names.map((name) => ({ name, isComputed: true, isWord: true }) as const))
        } else if (text.startsWith("'") && this.#isAttribute(at)) {
          lookedUp.push({ name: text.slice(1), isComputed: !isLookup, isWord: true })
        }
      } else if (/^(?:is|i?like|in|between)$/.test(word)) {
        isComputed = true
      } else if (next === '(') {
        isComputed ||= !GIVES_ON.test(word)
        if (this.#functions.has(word)) found.push({ name: text, isComputed: true })
        const isAny = LOOKS_UP.test(word) && !this.#writesAttribute(at + 1)
        if (isAny || word === 'columns') found.push(ANY_COLUMN)
        if (LISTS_FIELDS.test(word)) found.push(FIELD)
      } else if (next === '.' && !/^\d/.test(this.tokens[at + 2]?.text ?? '')) {
        // DuckDB's `password.upper()`. A schema may stand there too.
        if (this.tokens[at + 3]?.text === '(')
          found.push({ name: text, isComputed: true, isWord: true })
      } else if ((at + 1 < end && next!.startsWith("'")) || this.#isVariable(at)) {
        continue // the type of a literal, such as `date '2024-03-07'`, or a setting
      } else {
        if (!this.#isRow(at)) found.push({ name: text, isComputed: false })
        else if (next !== ':' && this.#keepsNames(at)) hasRow = true
        else found.push(ANY_COLUMN)
      }
    }
    if (hasRow && hasOperator) found.push(ANY_COLUMN)
    const sources = isComputed
      ? found.map((source) => (source === ANY_COLUMN ? source : { ...source, isComputed }))
      : found
    return [...sources, ...lookedUp]
  }

  /** Whether it is one of MySQL's `@@version` and `@@global.version`. */
  #isVariable(at: number): boolean {
    let before = at - 1
    while (this.tokens[before]?.text === '.') before -= 2
    return this.tokens[before]?.text === '@' && this.tokens[before - 1]?.text === '@'
  }

  /** Whether a user's variable of MySQL is named here: `@x`. It may hold what an earlier statement has read. */
  #beginsVariable(at: number): boolean {
    const isAt = (place: number) => this.tokens[place]?.text === '@'
    return this.engine === 'mysql' && isAt(at) && !isAt(at + 1) && !isAt(at - 1)
  }

  /** Whether the name stands for a whole row of a table. */
  #isRow(at: number): boolean {
    const { word } = this.tokens[at]!
    return this.#tables.has(word) && !this.#columns.has(word) && this.tokens[at - 1]?.text !== '.'
  }

  /**
   * Whether a whole row stays a record, or becomes a document that names its fields, so that the secrets in it can be
   * found. A view may have given them other names.
   */
  #keepsNames(at: number): boolean {
    const table = this.#tables.get(this.tokens[at]!.word)!
    if (this.used && (!this.#stored.has(table) || this.#views.has(table))) return false
    for (let open = this.#around[at]!; open !== WHOLE; open = this.#around[open]!) {
      if (this.#queries.has(open)) return true
      const called = this.tokens[open - 1]?.word ?? ''
      if (called !== '' && !KEEPS_NAMES.test(called)) return false
    }
    return true
  }

  /**
   * Whether the text names what ClickHouse looks up in a dictionary: `dictGet('accounts', 'password', id)`. It may
   * name several in parentheses.
   */
  #isAttribute(at: number): boolean {
    const open = this.#around[at] ?? WHOLE
    const isInTuple = /^(?:tuple)?$/.test(this.#functionAround(at))
    if (isInTuple) return LOOKS_UP.test(this.#functionAround(open))
    return at > open + 1 && LOOKS_UP.test(this.#functionAround(at))
  }

  /** Whether the call, which opens here, has the names of what it looks up as plain texts. Others may be any. */
  #writesAttribute(open: number): boolean {
    const end = this.#closes.get(open)!
    const isComma = (at: number) => this.tokens[at]!.text === ',' && this.#around[at] === open
    let start = open + 1
    while (start < end && !isComma(start)) start++
    for (let at = start + 1; at < end && !isComma(at); at++) {
      const { text, word } = this.tokens[at]!
      if (word !== 'tuple' && !/^(?:'[^\\]*|[(),])$/.test(text)) return false
    }
    return true
  }

  /** Whether the text may name a field of a document: `body->>'password'`, `body['password']`. */
  #isPath(at: number): boolean {
    const before = this.tokens[at - 1]
    const called = this.#functionAround(at)
    return (
      (before?.text === '>' && /^[->#]$/.test(this.tokens[at - 2]?.text ?? '')) ||
      /^(?:\[|path)$/i.test(before?.text ?? '') ||
      (called !== '' && !LOOKS_UP.test(called) && !TAKES_TEXTS.test(called))
    )
  }

  #functionAround(at: number): string {
    const open = this.#around[at] ?? WHOLE
    return open === WHOLE ? '' : (this.tokens[open - 1]?.word ?? '')
  }
}

/**
 * A function may return any column that its body names, and with a star or a statement
 * that it builds, any column at all.
 */
function sourcesInBody(text = 'EXECUTE'): Source[] {
  const names = new Set(text.match(/[\p{L}_][\p{L}\p{N}_$]*/gu))
  const isOpen = /\bexecute\b|(?:\b(?:select|all|distinct)|[.,])\s{0,50}\*/i.test(text)
  const words = [...names].map((name) => ({ name, isComputed: true, isWord: true }) as const)
  return isOpen ? [...words, ANY_COLUMN] : words
}

const MOST_STARS = 20
const MOST_LISTS = 100

function asItem(column: string): Item {
  return { name: column.toLowerCase(), sources: [{ name: column, isComputed: false }] }
}

const LONGEST_CALL = 100 // in tokens; many unclosed calls would otherwise each be read to the text's end

/** What they return of a row still has the names of its columns. */
const KEEPS_NAMES = /^(?:to_jsonb?|row_to_json|jsonb?_agg|array_agg|list|any_value|first|last)$/
const LOOKS_UP = /^(?:dict|join)get/

/** They return the values of a document without the names of its fields, one of which may hold a secret. */
const LISTS_FIELDS =
  /^(?:jsonb_each|json_each_text|jsonb_each_text|each|svals|avals|map_?values|jsonextractkeysandvalues\w*)$/
const FIELD: Source = { name: SECRET, isComputed: true, isWord: true }

/** SQLite's tables about the structure. */
const PRAGMA = /^pragma_(?:table_x?info|table_list|index_\w+|foreign_key_list|database_list)$/
const COLUMNS_OF_PRAGMAS = (
  'cid name type notnull dflt_value pk hidden schema ncol wr strict seq seqno unique origin partial desc coll key ' +
  'id table from to on_update on_delete match'
).split(' ')

/** Of many values, these tell only a number. */
const SUMS_UP =
  /^(?:count|sum|avg|count_?if|sum_?if|avg_?if|length|char_length|octet_length|uniq\w*|approx_count_distinct|stddev\w*|var_\w+)$/

/** The texts that these take are no names of fields. */
const TAKES_TEXTS =
  /^(?:concat|concat_ws|coalesce|if_?null|nvl|null_?if|if|iif|multiif|greatest|least|replace|translate|format|date_?\w*|to_?(?:char|date|timestamp|number)|str(?:ing)?_?(?:agg|ftime|ptime|to_date)|group_concat|in|values|like|trim|[lr]?pad|position|strpos|instr|locate|split_part|array|list_value|row|tuple)$/

/** Words that stand in an expression and are no column. Those that an engine reserves come on top. */
const WORDS = new Set(
  (
    'year years quarter month months week weeks day days hour hours minute minutes second seconds millisecond ' +
    'milliseconds microsecond microseconds epoch dow doy isodow isoyear decade century millennium interval time ' +
    'at zone local varying precision integer unsigned signed ' +
    'null true false not and or end else then case distinct order by asc desc nulls first last separator both leading ' +
    'trailing from for in is as using collate rows range groups preceding following unbounded current row partition ' +
    'ctid xmin xmax tableoid rowid _rowid_ oid over filter within group escape similar to nan inf materialized ' +
    'current_date current_time current_timestamp localtime localtimestamp current_user session_user user'
  ).split(' '),
)

const JOINS_QUERIES = /^(?:union|intersect|except|minus)$/
const ENDS_LIST =
  /^(?:from|into|where|prewhere|group|having|order|limit|union|intersect|except|minus|window|qualify|sample|settings|format|fetch|offset|for)$/

const NO_ALIAS =
  /^(?:on|using|join|inner|left|right|full|cross|natural|and|or|not|is|like|ilike|in|between|asc|desc|end|then|else|when|as|by|over|nulls|collate|at)$/

// Functions whose answer is one of the values that they are given, or all of them.
const GIVES_ON =
  /^(?:min|max|any|any_?value|any(?:last|heavy)|first|last|(?:first|last|nth)_value|lag|lead|arg_?(?:min|max)|coalesce|if_?null|nvl|null_?if|greatest|least|(?:array|string|group|list|json|jsonb)_?(?:agg|concat)|group(?:uniq)?array|list|unnest|array_?join|cast|convert|tuple|array|row|concat|trim|lower|upper|to_?string|distinct)$/

function nameOf({ text, word }: Token): string {
  return word || (text.startsWith("'") ? text.slice(1).toLowerCase() : '')
}
