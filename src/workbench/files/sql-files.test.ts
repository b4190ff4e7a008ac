/*
 * Tests saving and picking SQL files against fake browser pickers and a fake disk, and the file
 * names made from tab titles.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { fileNameForTitle, pickSqlFile, saveSqlFile } from './sql-files'

afterEach(() => vi.unstubAllGlobals())

/**
 * Written text reaches `disk` only on close, so a write that fails leaves the old content there.
 */
function fileHandle(name: string) {
  const disk = { text: 'before' }
  const handle = {
    name,
    async createWritable() {
      let written = ''
      return {
        async write(text: string) {
          if (text === 'too much') throw new Error('The disk is full.')
          written = text
        },
        async close() {
          disk.text = written
        },
        async abort() {},
      }
    },
  }
  return { handle, disk }
}

/**
 * Rejects as the browser's pickers do when the user dismisses them.
 */
const cancelled = () => Promise.reject(new DOMException('no', 'AbortError'))

test('a saved tab knows its file until it is saved elsewhere', async () => {
  const { handle, disk } = fileHandle('report.sql')
  const showSaveFilePicker = vi.fn(async () => handle)
  vi.stubGlobal('window', { showSaveFilePicker, showOpenFilePicker: cancelled })
  expect(await saveSqlFile('t1', 'select 1', 'query.sql')).toBe('report.sql')
  // The second save finds the file by the tab id `t1`, so the picker is not opened again.
  expect(await saveSqlFile('t1', 'select 2', 'query.sql')).toBe('report.sql')
  expect(showSaveFilePicker).toHaveBeenCalledOnce()
  await expect(saveSqlFile('t1', 'too much', 'query.sql')).rejects.toThrow('disk is full')
  expect(disk.text).toBe('select 2')

  showSaveFilePicker.mockImplementation(cancelled)
  // The last argument asks for a place although the tab has a file. Cancelling gives null, not an
  // error.
  expect(await saveSqlFile('t1', 'select 3', 'query.sql', true)).toBeNull()
  expect(await pickSqlFile()).toBeNull()
})

test.each([
  ['Totals', 'Totals.sql'],
  ['a/:b', 'a-b.sql'],
  ['Old.SQL', 'Old.SQL'],
  ['  ', 'query.sql'],
])('%j is saved as %s', (title, name) => expect(fileNameForTitle(title)).toBe(name))
