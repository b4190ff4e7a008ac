/*
 * Writes small workbooks to a temporary file and checks which sheet names come back, or which
 * error. Each case overwrites the same book.xlsx, so the cases have to run one after another; the
 * folder is removed when all are done. The first table covers hidden sheets, entities and the
 * layout of the zip, the second the files that are refused.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { workbook } from '../../../tests/support/workbook'
import { xlsxSheetNames } from './xlsx-sheet-names'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-xlsx-'))
const path = join(folder, 'book.xlsx')
afterAll(() => rmSync(folder, { recursive: true }))

const namesIn = (bytes: Buffer | string) => {
  writeFileSync(path, bytes)
  return xlsxSheetNames(path)
}
const lookup = '<sheet name="Lookup" state="hidden"/>'

test.each([
  [
    'without hidden ones',
    workbook(`<sheet name="Data"/>${lookup}<x:sheet r:id="1" name='Notes'></x:sheet>`),
    ['Data', 'Notes'],
  ],
  ['hidden ones when there are no others', workbook(lookup), ['Lookup']],
  ['decoded', workbook('<sheet name="R&amp;D &#x41;&#66;&#0;&x;"/>'), ['R&D AB&x;']],
  ['not compressed', workbook('<sheet name="A"/>', { stored: true }), ['A']],
  ['behind a long comment', workbook('<sheet name="A"/>', { comment: 'x'.repeat(65_535) }), ['A']],
])('lists the sheets: %s', (_, bytes, names) => {
  expect(namesIn(bytes)).toEqual(names)
})

// 8,388,609 is one byte above the limit of 8 MiB. Cutting off the first 20 bytes leaves the end
// record readable, but the offsets in it now point 20 bytes too far.
test.each([
  ['a,b\n1,2', 'not an .xlsx workbook (no zip directory found)'],
  [workbook('', { part: 'word/document.xml' }), 'not an .xlsx workbook (no sheet index)'],
  [workbook(''), 'the workbook has no sheets'],
  [workbook(lookup, { size: 8_388_609 }), 'the workbook index is too large'],
  [workbook(lookup, { method: 9 }), 'the workbook uses an unsupported compression method'],
  [workbook(lookup).subarray(20), 'the workbook is damaged'],
])('tells what is wrong with %#', (bytes, problem) => {
  expect(() => namesIn(bytes)).toThrow(problem)
})
