// Writes suggestions as the engine wants them and as the user writes: quoted where needed, with a schema
// where the table is not in the current one, keywords in the user's case.

import type { SqlEngine } from '../../../shared/engines/engine-caps'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import { escapeTabStops, type Snippet } from '../snippets/snippet'
import { likeliestTables } from './likeliest-tables'
import { keywordSet, needsQuotes } from './plain-names'
import type { SqlToken } from './read-tokens'
import type { Join, ReachedColumn } from './tables-in-reach'

export interface Suggestion {
  readonly label: string
  readonly name?: string // what is typed for it, where that is not the label
  readonly kind: SuggestionKind
  readonly insert: string
  readonly detail?: string | undefined // beside the label: a type, a table, parameters
  readonly documentation?: string | undefined
  readonly isSnippet?: boolean // `insert` has tab stops
}

export type SuggestionKind =
  'column' | 'table' | 'view' | 'schema' | 'function' | 'keyword' | 'type' | 'snippet' | 'variable'

export type SuggestionWriter = ReturnType<typeof createSuggestionWriter>

/**
 * Everything that depends on the caret is settled here once: letter case, quoting and the cache of
 * names. A writer therefore fits one caret position only. `caret` must be the same object as in
 * `tokens`, because it is told apart from the others by identity.
 */
export function createSuggestionWriter(
  {
    engine,
    currentSchema,
    listedSchema = currentSchema,
  }: {
    engine: SqlEngine
    currentSchema: string | undefined
    /**
     * When left out or undefined, this is the current schema. Where the two differ, tables of the
     * listed schema come first but still get their schema written before them.
     */
    listedSchema?: string | undefined
  },
  namesTables: boolean, // shows the table beside each column, because there are several
  caret: SqlToken,
  tokens: readonly SqlToken[],
) {
  const dialect = dialectFor(engine)
  const inLowerCase = writesLowerCase(caret, tokens, engine)
  // Inside a quoted identifier each name passed through `name` is written with quotes, even one
  // that would do without them.
  const isQuoted = caret.kind === 'name'
  const asWritten = (word: string) => (inLowerCase ? word : word.toUpperCase())
  // The text alone suffices as key, since the engine and `isQuoted` stay the same for the life of
  // the writer.
  const names = new Map<string, string>() // thousands of schemas may have tables of the same names
  const name = (text: string) => {
    const known = names.get(text)
    if (known !== undefined) return known
    const written = isQuoted || needsQuotes(text, engine) ? dialect.quoteIdent(text) : text
    names.set(text, written)
    return written
  }
  // A schema name with dots is quoted part by part. Quoted as a whole, `a.b` would become a single
  // identifier.
  const path = (schema: string) =>
    schema.includes('.') ? schema.split('.').map(name).join('.') : name(schema)
  // With an undefined current schema nothing counts as elsewhere, so no schema is added. An empty
  // string differs from it: then each schema with a name is elsewhere.
  const isElsewhere = (schema: string) => currentSchema !== undefined && schema !== currentSchema
  const isFoundByName = (schema: string) => currentSchema === '' || schema === listedSchema

  // `isQualified` means that the schema already stands before the caret, so it is not repeated.
  // With `public` as current and listed schema, `orders` in `sales` gets `sales.orders` as label
  // and insert, but plain `orders` when qualified.
  function table({ schema, name: table, kind }: SchemaTable, isQualified = false): Suggestion {
    const needsSchema = !isQualified && isElsewhere(schema)
    const isView = kind === 'view' || kind === 'matview'
    return {
      label: needsSchema ? `${schema}.${table}` : table,
      ...(needsSchema && isFoundByName(schema) && { name: table }),
      kind: isView ? 'view' : 'table',
      insert: needsSchema ? `${path(schema)}.${name(table)}` : name(table),
      detail: isView ? 'view' : undefined,
    }
  }

  return {
    table,
    /**
     * Returns the tables that the typed letters may mean: first those of the listed schema, then those that need no
     * schema before their name.
     */
    tables(schema: SchemaInfo | null, typed: string): readonly Suggestion[] {
      // Partitions are left out. The listed schema is tested first, since it may also be
      // elsewhere, and its tables would then be narrowed down by the typed letters.
      const tables = groupBy(
        (schema?.tables ?? []).filter(({ partitionOf }) => !partitionOf),
        ({ schema }) =>
          schema === listedSchema ? 'listed' : isElsewhere(schema) ? 'elsewhere' : 'near',
      )
      // The arrow function matters: `map(table)` would pass the index as `isQualified`, and all
      // tables but the first would lose their schema.
      return [
        ...(tables.get('listed') ?? []),
        ...(tables.get('near') ?? []),
        ...likeliestTables(tables.get('elsewhere') ?? [], typed),
      ].map((found) => table(found))
    },

    column: (column: ReachedColumn, owner?: string): Suggestion => ({
      label: owner ? `${owner}.${column.name}` : column.name,
      ...(owner && { name: column.name }),
      kind: 'column',
      insert: owner ? `${name(owner)}.${name(column.name)}` : name(column.name),
      detail: [column.type, namesTables && column.table].filter(Boolean).join(' · '),
    }),
    schema: (schema: string): Suggestion => ({
      label: schema,
      kind: 'schema',
      detail: 'schema',
      insert: schema.split('.').map(name).join('.'),
    }),
    commonTable: (table: string): Suggestion => ({
      label: table,
      kind: 'table',
      insert: name(table),
      detail: 'WITH',
    }),
    alias: (alias: string): Suggestion => ({
      label: alias,
      kind: 'table',
      insert: name(alias),
      detail: 'table',
    }),
    join({ table, alias, condition }: Join): Suggestion {
      const path = isElsewhere(table.schema) ? [table.schema, table.name] : [table.name]
      const written = path.map(name).join('.')
      // Only the inserted text follows the user's case; the detail keeps the condition as it came.
      // The alias is inserted unchanged, without passing through `name`.
      const insert = `${written} ${alias} ${asWritten('on')} ${condition.replaceAll(' AND ', ` ${asWritten('and')} `)}`
      return { label: table.name, kind: 'table', insert, detail: `ON ${condition}` }
    },
    condition: (condition: string): Suggestion => ({
      label: condition,
      kind: 'column',
      detail: 'foreign key',
      insert: condition.replaceAll(' AND ', ` ${asWritten('and')} `),
    }),
    keyword: (word: string): Suggestion => ({
      label: asWritten(word),
      kind: 'keyword',
      insert: asWritten(word),
    }),
    type: (type: string): Suggestion => ({ label: type, kind: 'type', insert: type }),
    function(signature: string): Suggestion {
      // The signature must contain a parenthesis, as it is split at the first one: `round(x)`
      // gives `round`, the detail `(x)` and the insert `round($0)`, with the caret between the
      // parentheses.
      const called = signature.slice(0, signature.indexOf('('))
      const parameters = signature.slice(called.length)
      const insert = parameters === '()' ? `${called}()` : `${called}($0)`
      return { label: called, kind: 'function', insert, detail: parameters, isSnippet: true }
    },
    routine(
      routine: { schema: string; name: string; args: string; returns: string | null },
      isQualified = false,
    ): Suggestion {
      const { schema, name: called, args, returns } = routine
      const needsSchema = !isQualified && isElsewhere(schema)
      const written = needsSchema ? `${name(schema)}.${name(called)}` : name(called)
      // The insert is a snippet, so a dollar sign in a routine's name must be escaped or it could
      // be read as a tab stop. Without arguments there is no `$0`, and the caret ends up behind
      // the parentheses.
      return {
        label: needsSchema ? `${schema}.${called}` : called,
        kind: 'function',
        insert: `${escapeTabStops(written)}(${args ? '$0' : ''})`,
        detail: `(${args})${returns ? ` → ${returns}` : ''}`,
        isSnippet: true,
      }
    },
    snippet: (snippet: Snippet): Suggestion => ({
      label: snippet.prefix,
      kind: 'snippet',
      insert: snippet.body,
      isSnippet: true,
      detail: snippet.name,
      documentation: snippet.description,
    }),
  }
}

/** Whether to write keywords in lower case, as the user does. In a new text they are in upper case. */
function writesLowerCase(caret: SqlToken, tokens: readonly SqlToken[], engine: SqlEngine): boolean {
  // Lower-case letters at the caret are not enough: in `SELECT * fr` the earlier `SELECT` wins,
  // and `FROM` is offered. A capital in the typed word settles it for upper case.
  if (caret.text) return caret.text === caret.text.toLowerCase() && !saysUpperCase()
  // With nothing typed yet, one lower-case keyword anywhere in the tokens is enough.
  return tokens.some(isLowerKeyword)

  function saysUpperCase(): boolean {
    // Only the first keyword besides the caret counts, so mixed case later in the text changes
    // nothing. Without such a keyword the typed letters decide.
    const keyword = tokens.find((token) => token !== caret && isKeyword(token))
    return keyword !== undefined && !isLowerKeyword(keyword)
  }

  function isKeyword({ kind, text }: SqlToken): boolean {
    // The kind is checked because a quoted name such as `"order"` says nothing about how the user
    // writes keywords.
    return kind === 'word' && keywordSet(engine).has(text.toLowerCase())
  }

  function isLowerKeyword(token: SqlToken): boolean {
    return isKeyword(token) && token.text === token.text.toLowerCase()
  }
}
