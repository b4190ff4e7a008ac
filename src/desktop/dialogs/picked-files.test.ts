import {
  chmodSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { filePickers } from '../../bridge/file-pickers'
import type { PageSender } from '../desktop-shell'
import { RequestTable } from '../window/page-requests'
import { servePickedFiles } from './picked-files'

const folder = mkdtempSync(join(tmpdir(), 'ketrel-picked-'))
afterAll(() => rmSync(folder, { recursive: true }))

function openPickers() {
  // By default both dialogs answer as if the user had cancelled, with no paths or no place, which
  // the pickers turn into an `AbortError`.
  const dialogs = {
    chooseOpen: vi.fn(async (): Promise<string[]> => []),
    chooseSave: vi.fn(async (): Promise<string | undefined> => undefined),
  }
  const requests = new RequestTable()
  servePickedFiles(requests, dialogs)
  // The handlers drop the sender, so an empty object will do for it.
  const call = (channel: string, args: unknown[]) =>
    requests.answer({} as PageSender, channel, args)
  return { dialogs, call, ...filePickers({ call }) }
}

const types = [{ description: 'SQL files', accept: { 'text/plain': ['.sql', '.txt'] } }]

test('an opened file is read, and written where its link leads', async () => {
  const { dialogs, showOpenFilePicker } = openPickers()
  const file = join(folder, 'real.sql')
  const link = join(folder, 'link.sql')
  writeFileSync(file, 'select 1')
  chmodSync(file, 0o660)
  symlinkSync(file, link)
  dialogs.chooseOpen.mockResolvedValue([link])
  const [handle] = await showOpenFilePicker({ types })
  expect(dialogs.chooseOpen).toHaveBeenCalledWith(
    expect.objectContaining({
      filters: [
        { name: 'SQL files', extensions: ['sql', 'txt'] },
        { name: 'All files', extensions: ['*'] },
      ],
    }),
  )
  expect(await (await handle!.getFile()).text()).toBe('select 1')

  const writable = await handle!.createWritable()
  await writable.write('select ')
  await writable.write('€')
  // Two writes have gone by and the old text is still there: the new bytes reach the file when the
  // writable is closed.
  expect(readFileSync(file, 'utf8')).toBe('select 1')
  await writable.close()
  expect(readFileSync(file, 'utf8')).toBe('select €')
  // The save puts a new file in the old one's place, so the rights have to be carried over to it.
  expect(statSync(file).mode & 0o777).toBe(0o660)
  // No temporary file stays behind, and the link keeps its name in the folder.
  expect(readdirSync(folder).sort()).toEqual(['link.sql', 'real.sql'])
})

test('what the user did not choose is out of reach', async () => {
  const { dialogs, call, showOpenFilePicker, showSaveFilePicker } = openPickers()
  await expect(showOpenFilePicker()).rejects.toMatchObject({ name: 'AbortError' })
  await expect(showSaveFilePicker()).rejects.toMatchObject({ name: 'AbortError' })
  // Nothing was chosen yet, so even 0, the first id to be given out, leads nowhere. A path in
  // place of an id is not found either.
  await expect(call('shell:readPicked', [0])).rejects.toThrow('Choose the file again')
  await expect(call('shell:writePicked', ['/etc/hosts', new Uint8Array()])).rejects.toThrow(
    'Choose the file again',
  )

  // The user may choose a place whose folder is missing; that shows when the writable is closed,
  // not when the place is picked.
  dialogs.chooseSave.mockResolvedValue(join(folder, 'gone', 'new.sql'))
  const handle = await showSaveFilePicker({ suggestedName: '/etc/new.sql' })
  expect(dialogs.chooseSave).toHaveBeenLastCalledWith(
    expect.objectContaining({ suggestedPath: 'new.sql' }),
  )
  const writable = await handle.createWritable()
  await writable.write('select 1')
  await expect(writable.close()).rejects.toThrow('new.sql cannot be written: it does not exist.')
})
