// What the page reads without knowing how long it is: SQL that was pasted, the messages of servers, the answers
// of models, notes and cells.

import { parseFences } from '../../src/workbench/ai/parse-fences'
import { showHiddenText } from '../../src/workbench/ai/card/show-hidden-text'
import { completeSql } from '../../src/workbench/editor/completion/complete-sql'
import { errorPlace } from '../../src/workbench/editor/error-place'
import { checkMigration } from '../../src/workbench/editor/migrations/check-migration'
import { KnownTables } from '../../src/workbench/editor/migrations/known-tables'
import { previewBody, snippetTabStops } from '../../src/workbench/editor/snippets/snippet'
import { withFilter } from '../../src/workbench/opensearch/search/filter-clause'
import { commandTitle } from '../../src/workbench/results/statement-summary'
import { codeBlocks, withoutCodeBlocks } from '../../src/workbench/ai/tasks/code-blocks'
import { jsonObject } from '../../src/workbench/ai/tasks/read-view-answer'
import { singleTableOf } from '../../src/workbench/store/compare/side-from-tab'
import { matchesTailFilter } from '../../src/workbench/store/notify/live-tail'
import { writtenStatements } from '../../src/workbench/store/query/run-target'
import { endsTransaction, writeTarget } from '../../src/workbench/store/query/write-target'
import { inlineVariables } from '../../src/workbench/store/variables/bind-variables'
import { parseMarkdown } from '../../src/workbench/workspace/notebook/parse-markdown'

/**
 * Nothing is muted and the lowest severity asked for is 'info', so that few findings are left out
 * for their settings.
 */
const lint = { known: KnownTables.none, minSeverity: 'info', muted: [] } as const
const values = { a: { mode: 'text', value: 'x' } } as const

/**
 * `offset` is where the cursor stands in `text`. No schema is given, so completion has only the
 * text to go by.
 */
function complete(text: string, offset: number): void {
  const request = {
    engine: 'postgres',
    schema: null,
    currentSchema: undefined,
    snippets: [],
  } as const
  completeSql({ ...request, text, offset })
}

/**
 * Each entry hands one text to the readers of its kind, often in several positions, since a reader
 * may be quick with a text in one place and slow in another. The results do not matter to the
 * type: they are `unknown`.
 */
export const pageTextReaders: Readonly<Record<string, (text: string) => unknown>> = {
  'complete SQL': (sql) => {
    // The cursor stands behind the whole text, then before it (at offset 7, in an empty select
    // list), then in the middle. The last holds for texts of at least 50,000 characters, which are
    // cut to that length.
    complete(sql, sql.length)
    complete(`SELECT  FROM a; ${sql}`, 'SELECT '.length)
    complete(sql.slice(0, 50_000), 25_000)
  },
  'check a migration': (sql) => {
    checkMigration(sql, lint)
    // From here on the text stands inside a statement that has begun: as a default value, where a
    // table's name is due, and as the value of a setting.
    checkMigration(`ALTER TABLE a ADD b int DEFAULT ${sql.slice(0, 100_000)}`, lint)
    checkMigration(`UPDATE ${sql}`, lint)
    checkMigration(`SET lock_timeout ${sql}`, lint)
  },
  'find the place of an error': (text) => {
    // The message repeats the text in quotes and names a place after it. The next one leaves its
    // quote open, and the last repeats nothing, so the place must come from the statement alone.
    errorPlace(text, `invalid input syntax for type integer: "${text}"\nLINE 1, COLUMN 8`)
    errorPlace(text, `syntax to use near '${text}`)
    errorPlace(text, 'syntax error at end of input')
  },
  'put values into a query': (sql) => {
    // The variable comes last, so the whole text has to be read before it is reached. A text that
    // ends within a quote or comment takes the variable into it.
    inlineVariables(`${sql} :a`, values, 'mysql')
  },
  'find the statements and what they write': (sql) => {
    writtenStatements(sql, 'postgres')
    writeTarget(`UPDATE ${sql}`)
    endsTransaction(sql)
    commandTitle(undefined, sql)
    singleTableOf(`SELECT * FROM a ${sql}`)
  },
  'read the answer of a model': (answer) => {
    // Each reader gets the answer as it came, not what the one before made of it.
    parseFences(answer)
    codeBlocks(answer)
    withoutCodeBlocks(answer)
    jsonObject(answer)
    showHiddenText(answer)
  },
  'read a note': parseMarkdown,
  'read a snippet': (body) => {
    previewBody(body.slice(0, 50_000)) // the longest that is stored
    snippetTabStops(body.slice(0, 50_000))
  },
  'filter documents and messages': (text) => {
    withFilter(text, 'a:b')
    // The text fills all three arguments, so that what is looked for is as long as what is
    // searched.
    matchesTailFilter(text, text, text)
  },
}
