/*
 * Checks that snippets survive an export and import, that files in another shape are read entry by
 * entry, and that repeated ones are dropped.
 */
import { expect, test } from 'vitest'
import { dedupeImports, exportSnippetsJson, parseSnippetImport } from './snippets-file'

const rows = { name: 'Rows', prefix: 'r', description: 'd', body: 'SELECT 1' }

test('what was exported is read back', () => {
  // The extra `id` must not reach the file, which holds the four fields of a snippet alone.
  const text = exportSnippetsJson([{ ...rows, id: 'x' } as typeof rows])
  expect(JSON.parse(text)).toEqual({ ketrelSnippets: 1, snippets: [rows] })
  expect(parseSnippetImport(text)).toEqual({ accepted: [rows], skipped: [] })
})

test('the files of other editors are read, and what is wrong is named', () => {
  // The first of several prefixes is taken and the lines of the body are joined. The other two
  // entries are refused without stopping the first.
  const file = {
    Rows: { prefix: ['r', 'rows'], body: ['SELECT', '1'] },
    'No body': { prefix: 'n' },
    Text: 'SELECT',
  }
  expect(parseSnippetImport(JSON.stringify(file))).toEqual({
    accepted: [{ name: 'Rows', prefix: 'r', description: '', body: 'SELECT\n1' }],
    skipped: ['No body: Body is required', 'Text: not an object'],
  })
})

test.each([
  ['{', 'The file is not valid JSON.'],
  ['3', 'Expected a JSON object or array of snippets.'],
  ['[{"prefix":"a","body":"b"}]', '#1: Name is required'],
])('%s is refused', (text, message) => {
  expect(parseSnippetImport(text)).toEqual({ accepted: [], skipped: [message] })
})

test('snippets that are there already are left out', () => {
  const other = { ...rows, body: 'SELECT 2' }
  // `rows` is known already and `Again` repeats the prefix and body of `other`, which makes two
  // duplicates.
  const { fresh, duplicates } = dedupeImports([rows, other, { ...other, name: 'Again' }], [rows])
  expect([fresh, duplicates]).toEqual([[other], 2])
})
