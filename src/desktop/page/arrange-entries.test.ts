/*
 * Holds the choice and order of entries in a file dialog, and the endings of saved names, to
 * tables of cases. Each listing case lays its changes over plain, arranges the same six entries
 * and compares the names joined with spaces, so order and absence are checked at once.
 */
import { expect, test } from 'vitest'
import type { FolderEntry } from '../../shared/shell/ui-messages'
import { arrangeEntries, withEnding, type Arrangement } from './arrange-entries'

const entry = (name: string, size: number, kind: FolderEntry['kind'] = 'file'): FolderEntry => ({
  name,
  size,
  kind,
  path: `/${name}`,
  changedAt: 0,
  hidden: name.startsWith('.'),
})
const entries = [
  entry('part10.csv', 1),
  entry('part9.csv', 3),
  entry('ORDERS.CSV.GZ', 2),
  entry('notes.txt', 4),
  entry('.draft.csv', 5),
  entry('archive', 0, 'folder'),
]
const csv = { name: 'CSV', extensions: ['csv', 'csv.gz'] }
const plain: Arrangement = {
  foldersOnly: false,
  showHidden: false,
  filter: undefined,
  sortBy: 'name',
  descending: false,
}

// The folder leads even with the largest first, though its size is 0: descending turns only the
// sizes 3, 2, 1 of the files.
test.each<[string, Partial<Arrangement>, string]>([
  ['as people sort', {}, 'archive notes.txt ORDERS.CSV.GZ part9.csv part10.csv'],
  ['one type', { filter: csv }, 'archive ORDERS.CSV.GZ part9.csv part10.csv'],
  [
    'the largest first',
    { filter: csv, sortBy: 'size', descending: true },
    'archive part9.csv ORDERS.CSV.GZ part10.csv',
  ],
  [
    'hidden ones',
    { showHidden: true, filter: csv },
    'archive .draft.csv ORDERS.CSV.GZ part9.csv part10.csv',
  ],
  ['folders only', { foldersOnly: true }, 'archive'],
])('%s', (_name, change, names) => {
  const shown = arrangeEntries(entries, { ...plain, ...change })
  expect(shown.map(({ name }) => name).join(' ')).toBe(names)
})

// The dot in the folder v1.2 is no ending, so that name still gets one.
test.each([
  ['orders', 'orders.csv'],
  ['~/v1.2/orders', '~/v1.2/orders.csv'],
  ['orders.txt', 'orders.txt'],
  ['.orders', '.orders.csv'],
  ['orders.csv.csv', 'orders.csv'],
])('%s is saved as %s', (typed, saved) => {
  expect(withEnding(typed, csv)).toBe(saved)
})
