/*
 * Checks what the import preview makes of short CSV, TSV, JSON and SQL texts, and where the head
 * of a file is cut. The previews work on strings in memory, so their path is never read; only the
 * last test writes a file, into a temporary folder that is removed at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { CsvExportOptions } from '../../shared/exports/export-job'
import type { ImportPreviewRequest } from '../../shared/imports/import-job'
import { buildImportPreview } from './build-import-preview'
import { readHead } from './read-head'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-preview-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

function preview(format: ImportPreviewRequest['format'], text: string, truncated = false) {
  return buildImportPreview({ path: 'file', format }, { text, size: text.length }, truncated)
}

// Names are filled in up to the widest row: `1,Ann,extra` has three cells, so the header gains
// "column 3". The open quote makes the parser's end fail, and the row before it is kept.
test.each([
  ['a blank name', ',name\n0,Ann\n', ['column 1', 'name'], 1],
  ['a wider row later on', 'id,name\n1,Ann,extra\n', ['id', 'name', 'column 3'], 1],
  ['rows before a quote that is never closed', 'id,name\n1,Ann\n2,"Bo\n', ['id', 'name'], 1],
])('CSV: %s', (_, text, columns, rows) => {
  const found = preview('csv', text)
  expect([found.columns, found.rows.length]).toEqual([columns, rows])
})

test('an empty field is NULL, a quoted one is a text, and types fit all values', () => {
  expect(preview('tsv', 'n\tnote\n1\t\n2.5\t""\n')).toMatchObject({
    rows: [
      ['1', null],
      ['2.5', ''],
    ],
    types: ['numeric', 'text'],
  })
})

test.each([
  ['a line for spreadsheets', 'sep=;\nid;name\n1;Ann\n2;Bo\n', 1],
  ['an address and a blank line', 'Bank of Ulm\n"Main Street\n5"\n\nid,name\n1,Ann\n2,Bo\n', 4],
])('the table begins below %s', (_, text, linesAbove) => {
  const found = preview('csv', text)
  // Lines are counted, not rows: the bank, two lines of the quoted address and the blank one make
  // 4.
  expect([found.csv!.linesAbove, found.columns, found.rows]).toEqual([
    linesAbove,
    ['id', 'name'],
    [
      ['1', 'Ann'],
      ['2', 'Bo'],
    ],
  ])
})

test.each([
  ['a;n\n1.234;1\n987;2\n12.010;3\n', ['text', 'integer'], [0]],
  ['a,n\n1.234,"1,5"\n-450,2\n', ['text', 'text'], [0]],
  ['a;n\n1.234;1.5\n987;2\n', ['numeric', 'numeric'], undefined], // here dots are decimal points
  ['a,n\n1.234,1\n0.987,2\n', ['numeric', 'integer'], undefined],
])('numbers that may have dots between their thousands stay text: %j', (text, types, grouped) => {
  const found = preview('csv', text)
  // Without such a column, the preview leaves `grouped` out instead of giving an empty list.
  expect([found.types, found.grouped]).toEqual([types, grouped])
})

test("an exported file is read as the user's exports are written", () => {
  const text = "\uFEFFid,note\n1,'=1\n2,NULL\n3,\n"
  const notes = (exports: Partial<CsvExportOptions>) =>
    buildImportPreview({ path: 'file', format: 'csv' }, { text, size: 0 }, false, exports).rows.map(
      (row) => row[1],
    )
  // With the mark at the start and no options, the guarding apostrophe is taken off, and NULL
  // stays a word.
  expect(notes({})).toEqual(['=1', 'NULL', null])
  expect(notes({ formulaGuard: false, nullAs: 'NULL' })).toEqual(["'=1", null, null])
})

test('JSON: all keys count, and what is no list of objects is refused', () => {
  // The number is beyond what a JavaScript number holds exactly, so this also shows that its
  // digits survive.
  const found = preview('ndjson', '{"a":1}\n{"b":[12345678901234567890]}')
  expect(found.columns).toEqual(['a', 'b'])
  expect(found.rows).toEqual([
    ['1', null],
    [null, '[12345678901234567890]'],
  ])
  expect(() => preview('json', '{"a":1}')).toThrow('found a single object')
  expect(() => preview('ndjson', '[1]')).toThrow('Expected a JSON object')
})

test('of a file that is cut off, nothing unfinished is shown', () => {
  // The 2 has no line end, so it could be the start of 25.
  expect(preview('csv', 'id\n1\n2', true).rows).toEqual([['1']])
  expect(preview('json', '[{"a":1},{"a":', true).rows).toEqual([['1']])
  expect(preview('sql', 'SELECT 1; SELECT', true).statements).toEqual(['SELECT 1'])
})

test('the head of a file ends with a whole character', async () => {
  const path = join(folder, 'text')
  writeFileSync(path, 'aé😀')
  // The characters take 1, 2 and 4 bytes. At limit 3 the é is complete but still dropped, since
  // more of the file follows. From 7 on, the whole file is read and nothing is cut.
  const heads = await Promise.all([2, 3, 6, 7, 9].map((limit) => readHead(path, limit)))
  expect(heads.map(({ text }) => text)).toEqual(['a', 'a', 'aé', 'aé😀', 'aé😀'])
  expect(heads[0]?.size).toBe(7)
})
