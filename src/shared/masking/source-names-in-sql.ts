// Which column of a table does a column of a result come from? Servers do not say so for a UNION or a
// subquery, and some not for an alias, so the names are followed through the statement's text. This decides
// what a model may see: where the text leaves the answer open, the most sensitive possible column counts.

import type { ColumnMeta, QueryResult } from '../results/query-result'
import { isComment, isWordStart, spanEnd, sqlReading, wordEnd } from '../sql/sql-reading'
import { sensitiveKindByName } from './sensitive-name'

/** A view or a function of the database that a statement uses, whose text names the columns behind it. */
export interface UsedDefinition {
  readonly name: string
  readonly text: string | undefined // undefined when the account may not read it
  /** Of a function: the columns that it returns. */
  readonly returns?: readonly string[] | undefined
}

export function withSourceNames<Result extends Pick<QueryResult, 'columns'>>(
  sql: string,
  result: Result,
  engine?: string,
  definitions: readonly UsedDefinition[] = [],
): Result {
  const views = definitions.filter(({ returns }) => returns === undefined)
  const text = sql + views.map((view) => `\n;(${view.text ?? ''}\n)`).join('')
  const isOpen = views.some((view) => view.text === undefined)
  const tokens = text.length > MOST_READ ? undefined : tokensOf(text, engine)
  if (!tokens || isNestedTooDeep(tokens)) {
    const columns = result.columns.map((column) => ({ ...column, sourceName: ANY_COLUMN.name }))
    return { ...result, columns }
  }
  const functions = definitions.filter(({ returns }) => returns !== undefined)
  const sources = new Sources(tokens, functions)
  const columns = result.columns.map((column, index) => {
    const found = sources.of(column.name, index)
    if (isOpen) found.push({ ...ANY_COLUMN, isComputed: true }) // numbers and dates stay readable
    const sensitive = found.find((source) => isSensitive(source, column))
    const onlyOne = found.length === 1 && !found[0]!.isComputed ? found[0]!.name : undefined
    const sourceName = sensitive?.name ?? column.sourceName ?? onlyOne
    return sourceName === undefined || sourceName === column.name
      ? column
      : { ...column, sourceName }
  })
  return { ...result, columns }
}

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
}

/**
 * Whether a column with this source must be masked. A computed value only counts when it is a text
 * made from a password or another secret. Others give little away, such as the year of a birth.
 */
function isSensitive({ name, isComputed }: Source, { dataTypeName }: ColumnMeta): boolean {
  const kind = sensitiveKindByName(name)
  if (!isComputed || kind === undefined) return kind !== undefined
  return (kind === 'password' || kind === 'secret') && !COUNTED.test(dataTypeName)
}

const COUNTED =
  /^(?:nullable\()?(?:u?int|big|small|tiny|huge|float|double|real|num|dec|bool|date|time)/i

/** Stands for any column of a table, where the text does not say which. Its name counts as sensitive. */
const ANY_COLUMN: Source = { name: 'secret', isComputed: false }

interface Token {
  readonly text: string // a quoted name has lost its quotes
  readonly word: string // in lower case; empty for what is no name
  readonly depth: number // of the parentheses around it; these have the depth outside them
}

function tokensOf(sql: string, engine: string | undefined): Token[] {
  const reading = sqlReading(engine)
  const tokens: Token[] = []
  let depth = 0
  for (let i = 0; i < sql.length;) {
    const end = spanEnd(sql, i, reading)
    if (end !== i) {
      const next = end < 0 ? sql.length : end
      const isName = /["`[“]/.test(sql[i]!) && !(engine === 'mysql' && sql[i] === '"')
      // A string may be an alias too.
      if (!isComment(sql, i)) add(isName ? '"' : "'", sql.slice(i + 1, next - 1))
      i = next
    } else if (isWordStart(sql.charCodeAt(i))) {
      const next = wordEnd(sql, i)
      const word = sql.slice(i, next)
      if (word.trim() !== '') add('', word)
      i = next
    } else {
      const char = sql[i++]!
      if (/\s/.test(char)) continue
      if (char === ')') depth--
      tokens.push({ text: char, word: '', depth })
      if (char === '(') depth++
    }
  }
  return tokens

  function add(quote: string, text: string): void {
    const word = quote === "'" ? '' : text.toLowerCase()
    tokens.push({ text: quote === "'" ? `'${text}` : text, word, depth })
  }
}

/** One SELECT, TABLE or VALUES. A query with a UNION has several of them. */
interface Branch {
  readonly items: readonly Item[]
  readonly isOpen: boolean // a star, or a table: nobody can count its columns here
}

interface Item {
  readonly name: string // in lower case; empty without one
  readonly sources: readonly Source[]
}

/** The key of the whole text, which is treated as if it stood in parentheses. */
const WHOLE = -1

class Sources {
  readonly #closes = new Map<number, number>() // by the opening parenthesis
  readonly #opens = new Map<number, number>() // by the closing one
  readonly #around: number[] = [] // of each token, the parenthesis that it stands in
  readonly #queries = new Map<number, number[]>() // where their branches begin, by the parenthesis around them
  readonly #branches = new Map<number, readonly Branch[]>()
  readonly #tables = new Set<string>() // with their aliases
  readonly #tableCalls: number[] = [] // the parentheses of functions that stand for a table
  readonly #named = new Map<string, Source[]>()
  readonly #functions = new Set<string>() // of the database

  constructor(
    private readonly tokens: readonly Token[],
    functions: readonly UsedDefinition[],
  ) {
    for (const { name, text, returns = [] } of functions) {
      this.#functions.add(name.toLowerCase())
      const sources = sourcesInBody(text)
      for (const column of [name, ...returns]) this.#name(column, sources)
    }
    this.#findParentheses()
    tokens.forEach((_, at) => this.#noteQuery(at))
    tokens.forEach((_, at) => this.#noteTable(at))
    tokens.forEach((_, at) => this.#noteAlias(at))
    for (const query of this.#queries.keys()) this.#noteNames(query)
    for (const call of this.#tableCalls) this.#noteTableCall(call)
  }

  /** Returns the sources of a column of the result, also those behind its other names. */
  of(name: string, index: number): Source[] {
    const direct = this.#queries.has(WHOLE) ? this.#atOrNamed(name.toLowerCase(), index) : []
    const found = new Map<string, Source>()
    const left = [...direct, ...(this.#named.get(name.toLowerCase()) ?? [])].reverse()
    for (let source = left.pop(); source; source = left.pop()) {
      const { isComputed } = source
      const lower = source.name.toLowerCase()
      const key = `${lower} ${isComputed}`
      if (found.has(key)) continue
      found.set(key, source)
      for (const behind of (this.#named.get(lower) ?? []).toReversed()) {
        left.push({ name: behind.name, isComputed: isComputed || behind.isComputed })
      }
    }
    return [...found.values()]
  }

  /**
   * Returns the sources of the item at this place, unless the name belongs to another item.
   * Computed items have no name here, but get one from the server.
   */
  #atOrNamed(name: string, index: number): Source[] {
    const items = this.#branchesOf(WHOLE)[0]?.items ?? []
    const isElsewhere = items[index]?.name !== name && items.some((item) => item.name === name)
    return isElsewhere ? [] : this.#at(WHOLE, index)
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
      else if (!isCall) this.#tables.add(word) // what stands for a function's value is no row
    }
  }

  /** `password AS p` and `password p`, wherever they stand. */
  #noteAlias(at: number): void {
    const isWritten = this.tokens[at + 1]?.word === 'as'
    const alias = this.tokens[at + (isWritten ? 2 : 1)]
    const { text, word } = this.tokens[at]!
    const name = alias && nameOf(alias)
    if (!name || alias.text === text || /^(?:as|select|distinct|all)$/.test(word)) return
    if (!isWritten && (ENDS_LIST.test(name) || NO_ALIAS.test(name))) return
    if (word !== '') this.#name(name, [{ name: text, isComputed: false }])
    else if (text === ')' && isWritten) {
      const open = this.#opens.get(at)!
      const hasFunction = Boolean(this.tokens[open - 1]?.word)
      this.#name(name, this.#sourcesIn(hasFunction ? open - 1 : open, at + 1))
    }
  }

  /** The names that a query gives its columns, and those of the list beside it: `x(p)`. */
  #noteNames(query: number): void {
    const [first, ...others] = this.#branchesOf(query)
    if (first && !first.isOpen) {
      first.items.forEach(({ name }, index) => {
        if (name) this.#name(name, this.#at(query, index))
      })
      if (others.some(({ isOpen }) => isOpen)) {
        for (const { name } of first.items) this.#name(name, [ANY_COLUMN])
      }
    }
    if (query === WHOLE) return
    this.#listBeside(query).forEach((name, index) => {
      const isOpen = this.#branchesOf(query).some((branch) => branch.isOpen)
      this.#name(name, isOpen ? [ANY_COLUMN] : this.#at(query, index))
    })
  }

  /** `jsonb_each(to_jsonb(c)) AS e(k, v)`: each column may be any of the values that went in. */
  #noteTableCall(open: number): void {
    const close = this.#closes.get(open)!
    const found = close - open > LONGEST_CALL ? [ANY_COLUMN] : this.#sourcesIn(open + 1, close)
    const called = this.tokens[open - 1]!.word
    if (this.#functions.has(called)) found.push({ name: called, isComputed: true })
    const sources = found.map(({ name }) => ({ name, isComputed: true }))
    if (sources.length === 0) return
    let alias = close + 1
    if (this.tokens[alias]?.word === 'with') alias += 2 // WITH ORDINALITY
    if (this.tokens[alias]?.word === 'as') alias++
    const inside = this.tokens.slice(open + 1, Math.min(close, open + LONGEST_CALL))
    const columns = inside.findIndex(({ word }) => word === 'columns')
    const list = this.tokens[alias + 1]?.text === '(' ? this.#closes.get(alias + 1)! : alias
    const names = [
      this.tokens[open - 1]!.word,
      ...['key', 'value'],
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
    const known = this.#named.get(name.toLowerCase()) ?? []
    for (const source of sources) known.push(source)
    this.#named.set(name.toLowerCase(), known)
  }

  /** Returns the sources of one column of a query, from all its branches. There are none when a branch has a star. */
  #at(query: number, index: number): Source[] {
    const branches = this.#branchesOf(query)
    if (branches.some(({ isOpen }) => isOpen)) return []
    return branches.flatMap(({ items }) => items[index]?.sources ?? [])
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
    let isOpen = false
    let from = start
    if (/^(?:distinct|all)$/.test(this.tokens[from]?.word ?? '')) from++
    if (this.tokens[from]?.word === 'on') from = (this.#closes.get(from + 1) ?? from) + 1
    for (let at = from; ; at++) {
      const token = this.tokens[at]
      const isEnd =
        !token ||
        token.depth < depth ||
        token.text === ';' ||
        (token.depth === depth && at > from && ENDS_LIST.test(token.word))
      if (isEnd || (token.text === ',' && token.depth === depth)) {
        if (at > from) {
          const last = this.tokens[at - 1]!
          const isStar =
            this.tokens[from]!.text === '*' ||
            (last.text === '*' && this.tokens[at - 2]?.text === '.')
          isOpen ||= isStar || this.tokens[from]!.word === 'columns'
          items.push(this.#readItem(from, at))
        }
        from = at + 1
      }
      if (isEnd) return { items, isOpen }
      if (token.text === '(') at = this.#closes.get(at)! - 1
    }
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
    for (let at = start; at < end; at++) {
      const { text, word, depth } = this.tokens[at]!
      const next = this.tokens[at + 1]?.text
      if (next === '(' && /^(?:over|filter)$/.test(word)) at = this.#closes.get(at + 1)!
      else if (text === '(' && this.#queries.has(at)) {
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
      } else if (text === '*') {
        const isStar = /^[(.]$/.test(this.tokens[at - 1]?.text ?? '')
        const isCounted = this.tokens[at - 2]?.word === 'count'
        if (isStar && !isCounted && at > start) found.push(ANY_COLUMN)
        isComputed ||= !isStar
      } else if (word === '') {
        isComputed ||= /^[-+/%|&<>=!~^]/.test(text)
        if (text.startsWith("'") && this.#isPath(at)) {
          const names = text.match(/[\p{L}_][\p{L}\p{N}_-]*/gu) ?? []
          found.push(...names.map((name) => ({ name, isComputed: true })))
        } else if (text.startsWith("'") && this.#isAttribute(at)) {
          lookedUp.push({ name: text.slice(1), isComputed: !isLookup })
        }
      } else if (/^(?:is|i?like|in|between)$/.test(word)) {
        isComputed = true
      } else if (next === '(') {
        isComputed ||= !GIVES_ON.test(word)
        if (this.#functions.has(word)) found.push({ name: text, isComputed: true })
        if (LOOKS_UP.test(word) && !this.#writesAttribute(at + 1)) found.push(ANY_COLUMN)
      } else if (next !== '.') {
        const isWholeRow = this.#tables.has(word) && (next === ':' || this.#isTakenApart(at))
        found.push(isWholeRow ? ANY_COLUMN : { name: text, isComputed: false })
      }
    }
    const sources = isComputed ? found.map(({ name }) => ({ name, isComputed })) : found
    return [...sources, ...lookedUp]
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

  /** Whether the text names a field of a document: `body->>'password'`, `body['password']`. */
  #isPath(at: number): boolean {
    const before = this.tokens[at - 1]?.text
    return (
      (before === '>' && /^[->#]$/.test(this.tokens[at - 2]?.text ?? '')) ||
      before === '[' ||
      READS_PATH.test(this.#functionAround(at))
    )
  }

  /** Whether a whole row is converted to a text, or to a document that another function goes on with. */
  #isTakenApart(at: number): boolean {
    const name = this.#functionAround(at)
    return (
      WRITES_ROW.test(name) ||
      (ROW_TO_JSON.test(name) && this.#functionAround(this.#around[at]!) !== '')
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
  return [...names, ...(isOpen ? [ANY_COLUMN.name] : [])].map((name) => ({
    ...{ name, isComputed: true },
  }))
}

const LONGEST_CALL = 100 // in tokens; many unclosed calls would otherwise each be read to the text's end

/** These write a row as a text, in which no field can be told from the others. */
const WRITES_ROW = /^(?:format|concat|concat_ws|quote_literal|quote_nullable)$/
const ROW_TO_JSON = /^(?:to_jsonb?|row_to_json|hstore)$/
const LOOKS_UP = /^(?:dict|join)get/
const READS_PATH = /^(?:jsonb?_(?:extract|path|query|value|get)|jsonextract|simplejson)/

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
