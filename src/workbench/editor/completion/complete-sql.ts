// What to offer at a place in a SQL text: the columns of the tables in reach, tables, join conditions from
// foreign keys, functions, keywords, snippets and variables, written as the engine wants them.

import type { SqlEngine } from '../../../shared/engines/engine-caps'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { splitSqlStatementRanges } from '../../../shared/sql/split-statements'
import { BUILTIN_SNIPPETS } from '../snippets/builtin-snippets'
import type { Snippet } from '../snippets/snippet'
import { listVariables } from '../../store/variables/find-variables'
import { sqlWords } from '../sql-words'
import { keywordSet } from './plain-names'
import { readTokens, type SqlToken } from './read-tokens'
import { schemaIndex, type SchemaIndex } from './schema-index'
import { placeOfCaret, type CaretPlace } from './statement-scope'
import { createSuggestionWriter, type Suggestion, type SuggestionWriter } from './suggestion-writer'
import { tablesInReachOf } from './tables-in-reach'

export interface CompletionRequest {
  readonly text: string
  readonly offset: number
  readonly engine: SqlEngine
  readonly schema: SchemaInfo | null
  readonly currentSchema: string | undefined // where the server looks up plain names; empty: nowhere
  readonly listedSchema?: string | undefined // whose tables the user has in view
  readonly snippets: readonly Snippet[]
}

export interface Completions {
  /** The part of the text that the chosen suggestion replaces. */
  readonly start: number
  readonly end: number
  readonly suggestions: readonly Suggestion[] // the likeliest first
  /** Schemas whose columns are needed but not loaded. The caller loads them and asks again. */
  readonly schemasToLoad: readonly string[]
  /** What was typed may be a name that we do not know, such as a column of a function's rows. */
  readonly mayBeAnyName: boolean
}

// A longer statement gets no suggestions. It mostly holds data, and reading it at each key would slow down
// typing.
const MOST_CHARS = 100_000

export function completeSql(request: CompletionRequest): Completions {
  const { text, offset, engine, schema } = request
  const statement = statementAround(text, offset, engine)
  const at = offset - statement.start
  const none = {
    start: offset,
    end: offset,
    suggestions: [],
    schemasToLoad: [],
    mayBeAnyName: false,
  }
  if (statement.text.length > MOST_CHARS) return none
  const allTokens = readTokens(statement.text, engine)
  const around = allTokens.find(({ start, end }) => start < at && at <= end)
  if (around && isInside(around, at)) return none

  const variable = /(?:^|[^:\w$]):(\w*)$/.exec(statement.text.slice(0, at))
  if (variable) return completeVariable(request, variable[1] ?? '')

  const word = around?.kind === 'word' || around?.kind === 'name' ? around : undefined
  const caret: SqlToken = word ?? { kind: 'word', text: '', start: at, end: at, isOpen: false }
  const tokens = allTokens.filter(({ kind }) => kind !== 'comment')
  if (!word) {
    const next = tokens.findIndex(({ start }) => start >= at)
    tokens.splice(next < 0 ? tokens.length : next, 0, caret)
  }
  const keywords = keywordSet(engine)
  const place = placeOfCaret(tokens, caret, (name) => keywords.has(name))
  const writer = createSuggestionWriter(request, place.query.tables.length > 1, caret, tokens)
  const range = { start: statement.start + caret.start, end: statement.start + caret.end }
  const index = schema && schemaIndex(schema)
  const reach = tablesInReachOf(request, place, index)
  const typed = caret.text.slice(0, at - caret.start - (caret.kind === 'name' ? 1 : 0))
  const suggestions = suggest(request, place, writer, index, reach, typed)
  const mayBeAnyName = place.mayBeNewName || (place.expects === 'expression' && !reach.isKnown())
  return { ...range, suggestions, schemasToLoad: [...reach.schemasToLoad], mayBeAnyName }
}

const VALUE_WORDS = new Set(
  (
    'all any array binary case cast current_date current_time current_timestamp default distinct exists false ' +
    'interval not null row select some true values with'
  ).split(' '),
)
const TABLE_MODIFIERS = ['lateral', 'only', 'if', 'not', 'exists', 'select']

function suggest(
  request: CompletionRequest,
  place: CaretPlace,
  writer: SuggestionWriter,
  index: SchemaIndex | null,
  reach: ReturnType<typeof tablesInReachOf>,
  typed: string, // before the caret
): Suggestion[] {
  const { engine, schema, snippets } = request
  const words = sqlWords(engine)
  const keywords = () => inLikelyOrder(words.keywords, place).map((word) => writer.keyword(word))
  const fragments = () => snippets.filter(mayStandWithin).map(writer.snippet)
  const types = () => words.types.map((type) => writer.type(type))
  const routines = () => schema?.routines.map((routine) => writer.routine(routine)) ?? []
  const done = (...groups: (readonly Suggestion[])[]) => groups.flat()

  const owner = place.qualifier.at(-1)
  if (owner !== undefined) {
    const table = place.expects === 'table' ? undefined : reach.tableCalled(place.qualifier)
    if (table) return done(table.map((column) => writer.column(column)))
    const named = index?.schemaNamed(owner)
    if (!index || named === undefined) return done()
    const tables = index.tablesIn(named).map((table) => writer.table(table, true))
    const own = schema?.routines.filter((routine) => routine.schema === named) ?? []
    const functions = place.expects === 'table' ? [] : own
    return done(
      tables,
      functions.map((routine) => writer.routine(routine, true)),
    )
  }

  switch (place.expects) {
    case 'new-name':
      return done()
    case 'statement':
      return done(snippets.map(writer.snippet), keywords())
    case 'type':
      return done(types(), schema?.types.map(({ name }) => writer.type(name)) ?? [])
    case 'keyword':
      // One or two letters are an alias more often than a keyword, but may name a snippet such as "ij".
      if (place.mayBeNewName && (typed.length === 1 || typed.length === 2)) {
        return done(fragments().filter(({ label }) => label === typed))
      }
      return done(keywords(), fragments())
    case 'table': {
      const joins = place.clause === 'join' ? reach.joins().map(writer.join) : []
      const common = [...place.commonTables.keys()].map((name) => writer.commonTable(name))
      const schemas = schema?.schemas.map(({ name }) => writer.schema(name)) ?? []
      const modifiers = words.keywords.filter((word) => TABLE_MODIFIERS.includes(word))
      const tables = place.mayBeNewName ? [] : writer.tables(schema, typed)
      return done(joins, common, tables, schemas, modifiers.map(writer.keyword))
    }
    case 'column-list':
      return done(reach.columns().map(({ column }) => writer.column(column)))
    case 'expression': {
      const conditions = place.clause === 'on' ? reach.conditions().map(writer.condition) : []
      const columns = reach.columns().map(({ column, owner }) => writer.column(column, owner))
      return done(
        conditions,
        columns,
        reach.aliases().map(writer.alias),
        words.functions.map(writer.function),
        place.startsValue
          ? words.keywords.filter((word) => VALUE_WORDS.has(word)).map(writer.keyword)
          : keywords(),
        routines(),
        fragments(),
      )
    }
  }
}

const WITHIN_CASE = new Set(['when', 'then', 'else', 'end'])
const BEFORE_WHERE = new Set(['from', 'join', 'on', 'using', 'update', 'set', 'delete'])

/**
 * Puts WHEN, THEN, ELSE and END last where WHERE is likelier: "whe" after a table should offer WHERE first.
 * Only in a MERGE does WHEN follow there.
 */
function inLikelyOrder(
  keywords: readonly string[],
  { clause, isMerge }: CaretPlace,
): readonly string[] {
  if (isMerge || !BEFORE_WHERE.has(clause)) return keywords
  const isUnlikely = (word: string) => WITHIN_CASE.has(word)
  return [...keywords.filter((word) => !isUnlikely(word)), ...keywords.filter(isUnlikely)]
}

/** Whether the snippet may be offered inside a statement. Built-in snippets that are whole statements may not. */
function mayStandWithin(snippet: Snippet): boolean {
  return !BUILTIN_SNIPPETS.includes(snippet) || !snippet.body.endsWith(';$0')
}

/** The statement that holds the caret, or what has been written since the last semicolon. */
function statementAround(text: string, offset: number, engine: SqlEngine) {
  const statements = splitSqlStatementRanges(text, engine)
  const statement = statements.findLast(({ start }) => start <= offset)
  if (!statement) return { start: 0, text: text.slice(0, offset) }
  if (offset <= statement.end) return statement
  const semicolon = text.indexOf(';', statement.end)
  const isOver = semicolon >= 0 && semicolon < offset
  const start = isOver ? semicolon + 1 : statement.start
  return { start, text: text.slice(start, offset) }
}

/** In a comment, a string or a number there is nothing to complete. */
function isInside({ kind, end, isOpen }: SqlToken, at: number): boolean {
  return kind === 'value' || (kind === 'comment' && (at < end || isOpen))
}

function completeVariable({ text, offset, engine }: CompletionRequest, typed: string): Completions {
  const start = offset - typed.length
  const names = listVariables(text.slice(0, start - 1) + text.slice(offset), engine)
  return {
    start,
    end: offset,
    schemasToLoad: [],
    mayBeAnyName: false,
    suggestions: names.map((name) => ({
      label: name,
      kind: 'variable',
      insert: name,
      detail: 'variable',
    })),
  }
}
