// What does the import promise to store?

import { expect, test } from 'vitest'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import type { CatalogColumn } from '../read-structure'
import { misreadNumbers } from './preview-as-stored'

const columnOf = (name: string, type: string) => ({ name, type }) as CatalogColumn
const preview = { columns: ['total', 'note'], grouped: [0, 1] } as unknown as ImportPreviewResult

test('numbers that may have dots between thousands are no numbers in a column of text', () => {
  const into = (type: string) => {
    const targets = [columnOf('sum', type), columnOf('note', 'text')]
    return misreadNumbers(preview, { into: 'existing', targets: ['sum', 'note'] }, targets)
  }
  expect([into('numeric(10,2)'), into('character varying')]).toEqual([['total'], []])
})
