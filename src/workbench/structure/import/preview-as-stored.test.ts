// What does the import promise to store?

import { expect, test } from 'vitest'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import type { CatalogColumn } from '../read-structure'
import { misreadNumbers, previewAsStored } from './preview-as-stored'

/**
 * Only the name and type are filled in. With `domainOf` undefined, the type itself decides how a
 * column is treated.
 */
const columnOf = (name: string, type: string) => ({ name, type }) as CatalogColumn
/**
 * Both columns are listed in `grouped`, so whether one is reported depends on the type of its
 * target alone. The note column goes to text and is therefore absent from both results.
 */
const preview = { columns: ['total', 'note'], grouped: [0, 1] } as unknown as ImportPreviewResult

test('numbers that may have dots between thousands are no numbers in a column of text', () => {
  const into = (type: string) => {
    const targets = [columnOf('sum', type), columnOf('note', 'text')]
    return misreadNumbers(preview, { into: 'existing', targets: ['sum', 'note'] }, targets)
  }
  expect([into('numeric(10,2)'), into('character varying')]).toEqual([['total'], []])
})

test('a blank is NULL in a column that has no empty value', () => {
  // Each key is a type that also serves as the column name, and each value is what a single space
  // should become in it.
  const cells = {
    integer: null,
    'timestamp(3) with time zone': null,
    jsonb: null,
    'text[]': null,
    'app.mood': null,
    'character varying(20)': ' ',
    'public.citext': ' ',
    hstore: ' ',
    '"char"': ' ',
  }
  // Keys and values come in the same insertion order, which lets the stored row be compared with
  // the values directly.
  const names = Object.keys(cells)
  const preview = { columns: names, rows: [names.map(() => ' ')] } as unknown as ImportPreviewResult
  const targets = names.map((type) => columnOf(type, type))
  const stored = previewAsStored(preview, {
    mapping: { into: 'existing', targets: names },
    targets,
    dateOrder: 'MDY',
  })
  expect(stored.rows[0]).toEqual(Object.values(cells))
})
