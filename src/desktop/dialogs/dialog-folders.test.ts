/*
 * Runs `dialogFolders` against a real folder tree in the system's temporary folder. The tree is
 * built once before the tests and removed after them, so they all share it. The last test adds a
 * folder `june` to `exports`, which the listings expected earlier do not contain, so it has to
 * stay last.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { dialogFolders } from './dialog-folders'

/**
 * Made while the module loads, because `folders` below needs the path at once. The contents follow
 * in `beforeAll`.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
const exports = join(home, 'Documents', 'exports')
const folders = dialogFolders({ home, documents: join(home, 'Documents'), downloads: home }, () => [
  exports,
  join(home, 'gone'),
])

beforeAll(() => {
  mkdirSync(join(exports, 'archive'), { recursive: true })
  writeFileSync(join(exports, 'orders.csv'), 'id\n')
  writeFileSync(join(exports, '.hidden.csv'), '')
  symlinkSync(join(exports, 'archive'), join(exports, 'link'))
  // Its target is never made, so the listing below must leave `broken` out.
  symlinkSync(join(exports, 'nowhere'), join(exports, 'broken'))
})
afterAll(() => rmSync(home, { recursive: true }))

test('places and recent folders are those that exist', async () => {
  const { places, recent } = await folders.places({})
  // Downloads is set to the home folder itself, so it gets no place of its own.
  expect(places.map(({ label }) => label)).toEqual(['Home', 'Documents'])
  expect(recent).toEqual([{ kind: 'folder', label: 'exports', path: exports }])
})

test('a folder tells what its entries are, links by what they lead to', async () => {
  const { shownPath, parent, entries } = await folders['list-folder']({ folder: exports })
  expect({ shownPath, parent }).toEqual({
    shownPath: '~/Documents/exports/',
    parent: join(home, 'Documents'),
  })
  // Exact folder sizes depend on the file system, so only a bound is compared: `orders.csv` has 3
  // bytes, while folders are expected to report at least 10.
  const kinds = entries.map(({ name, kind, size, hidden }) => [name, kind, hidden, size < 10])
  // Sorted because the listing promises no order.
  expect(kinds.sort()).toEqual([
    ['.hidden.csv', 'file', true, true],
    ['archive', 'folder', false, false],
    ['link', 'folder', false, false],
    ['orders.csv', 'file', false, true],
  ])
  const missing = folders['list-folder']({ folder: join(home, 'gone') })
  await expect(missing).rejects.toThrow('The folder gone cannot be opened: it does not exist.')
})

// The last row does not exist, yet its parent does, so `parentExists` holds for it too.
test.each([
  ['orders.csv', 'file', 'orders.csv'],
  ['../exports/archive/', 'folder', 'archive'],
  ['~/Documents', 'folder', 'Documents'],
  [`${exports}/new.csv`, 'missing', 'new.csv'],
])('the typed text %s is a %s', async (text, kind, name) => {
  const found = await folders['find-path']({ folder: exports, text })
  expect(found).toMatchObject({ kind, name, parentExists: true })
})

// The capital `O` finds `orders.csv` because case is ignored, the hidden file shows up only once a
// dot is typed, and an unreadable folder gives no names instead of an error.
test.each([
  ['', false, ['archive/', 'link/', 'orders.csv']],
  ['~/Documents/exports/O', false, ['orders.csv']],
  ['~/Doc', true, ['Documents/']],
  ['.', false, ['.hidden.csv']],
  ['nowhere/x', false, []],
])('"%s" can go on (folders only: %s)', async (text, foldersOnly, names) => {
  const { start, names: found } = await folders['complete-path']({
    folder: exports,
    text,
    foldersOnly,
  })
  // `start` is checked through the text it keeps: `~/Doc` gives 2, which leaves `~/`.
  expect([text.slice(0, start), found]).toEqual([text.slice(0, text.lastIndexOf('/') + 1), names])
})

// The spaces around `june` are trimmed. The second try fails on the disk, the one with a slash
// before the disk is asked.
test('a new folder needs a free name of its own', async () => {
  const create = (name: string) => folders['create-folder']({ folder: exports, name })
  expect(await create(' june ')).toEqual({ path: join(exports, 'june') })
  await expect(create('june')).rejects.toThrow('the name is taken')
  await expect(create('../elsewhere')).rejects.toThrow('without slashes')
})
