/*
 * Checks the Markdown text of a notebook and the name it gets.
 */
import { expect, test } from 'vitest'
import { notebookDocument, notebookName } from './notebook-document'

const note = (content: string) => ({ id: content, kind: 'md' as const, content })
const sql = { id: 's', kind: 'sql' as const, content: 'select 1' }

test('a notebook becomes a Markdown text', () => {
  const text = notebookDocument([note('# Sales'), sql], undefined, new Date(0))
  expect(text).toBe(`---
format: ketrel-notebook
connection: 
created: 1970-01-01T00:00:00.000Z
---

# Sales

\`\`\`sql
select 1
\`\`\`
`)
})

// A blank note is passed over for the next heading, and '##' without words falls back to the
// connection's name. Without either, a fixed name remains.
test.each([
  ['Sales', [sql, note(' '), note('## Sales\nmore')], 'prod'],
  ['prod notebook', [sql, note('##')], 'prod'],
  ['Notebook notebook', [], undefined],
])('it is called %s', (name, cells, connection) => {
  expect(notebookName(cells, connection)).toBe(name)
})
