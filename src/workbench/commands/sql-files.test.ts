/*
 * Exercises the reading and writing of SQL files against fake browser pickers and an in-memory
 * disk. The cases cover the place remembered for a tab, saves that fail, overlap or are cancelled,
 * and what a file loses or warns about when it is read. Names derived from tab titles are checked
 * last.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { useUpdateToasts } from '../store/use-update-toasts'
import { fileNameForTitle, pickSqlFile, saveSqlFile } from './sql-files'

afterEach(() => vi.unstubAllGlobals())

/**
 * Text is held back on `write` and reaches the disk on `close`, like the browser's own writable
 * files. Two texts are special: 'too much' fails and 'slow' closes late.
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
          if (written === 'slow') await new Promise((resolve) => setTimeout(resolve))
          disk.text = written
        },
        async abort() {},
      }
    },
  }
  return { handle, disk }
}

/**
 * Browsers reject with an AbortError when the user closes a picker. Both saving and opening are
 * expected to turn that into null.
 */
const cancelled = () => Promise.reject(new DOMException('no', 'AbortError'))

test('a saved tab knows its file until it is saved elsewhere', async () => {
  const { handle, disk } = fileHandle('report.sql')
  const showSaveFilePicker = vi.fn(async () => handle)
  vi.stubGlobal('window', { showSaveFilePicker, showOpenFilePicker: cancelled })
  expect(await saveSqlFile('t1', 'select 1', 'query.sql')).toBe('report.sql')
  expect(await saveSqlFile('t1', 'select 2', 'query.sql')).toBe('report.sql')
  // The second save used the handle remembered from the first, so the picker was shown once for
  // two saves.
  expect(showSaveFilePicker).toHaveBeenCalledOnce()
  await expect(saveSqlFile('t1', 'too much', 'query.sql')).rejects.toThrow('disk is full')
  expect(disk.text).toBe('select 2')

  // Both saves start together, and 'slow' waits for a timer before it reaches the disk. If they
  // ran side by side, 'last' would land first and then be replaced by 'slow'.
  await Promise.all(['slow', 'last'].map((text) => saveSqlFile('t1', text, 'query.sql')))
  expect(disk.text).toBe('last')

  showSaveFilePicker.mockImplementation(cancelled)
  // Save As ignores the known file and asks, so here the cancelled picker decides the result.
  expect(await saveSqlFile('t1', 'select 3', 'query.sql', true)).toBeNull()
  expect(await pickSqlFile()).toBeNull()
})

test.each([
  ['utf8', true],
  ['latin1', false],
] as const)('a file in %s may be written over unasked: %s', async (encoding, isKept) => {
  // In latin1, é is one byte that is not valid UTF-8 before a quote. It is read as the replacement
  // character, and the result then comes without its handle.
  const getFile = async () => new File([Buffer.from("select 'café'", encoding)], 'old.sql')
  vi.stubGlobal('window', { showOpenFilePicker: async () => [{ getFile }] })
  expect((await pickSqlFile())?.handle !== undefined).toBe(isKept)
})

// The first text has both a bare \n and a \r\n, which makes two kinds. The others keep to one kind
// throughout, and a \r\n does not count as a \n as well.
test.each([
  ["select 1;\nselect 'a\r\nb';\n", true],
  ["select 1;\r\nselect 'a\r\nb';\r\n", false],
  ["select 1;\nselect 'a\nb';\n", false],
])('the user hears that the editor will change the line ends of %j: %s', async (text, isTold) => {
  // The toast store is shared by the cases, so a warning from the one before would otherwise be
  // counted here.
  useUpdateToasts.setState({ toasts: [] })
  const getFile = async () => new File([text], 'dump.sql')
  vi.stubGlobal('window', { showOpenFilePicker: async () => [{ getFile }] })
  expect((await pickSqlFile())?.text).toBe(text)
  const titles = useUpdateToasts.getState().toasts.map(({ title }) => title)
  expect(titles).toEqual(isTold ? ['dump.sql mixes different line ends'] : [])
})

// A run of forbidden characters becomes a single dash, an existing extension counts in either
// case, and a title of blanks falls back to 'query'.
test.each([
  ['Totals', 'Totals.sql'],
  ['a/:b', 'a-b.sql'],
  ['Old.SQL', 'Old.SQL'],
  ['  ', 'query.sql'],
])('%j is saved as %s', (title, name) => expect(fileNameForTitle(title)).toBe(name))
