/*
 * Plays the part of the page's script towards `ShellUi`: `say` hands in messages as the script
 * would send them, and `told` gathers what is sent back. The folders and the recent list are real
 * and lie in a temporary home, while the window is replaced by plain functions. The tests follow
 * questions from asking to their one answer or dismissal, then the folder in which a dialog
 * starts, and last the menu and the requests about the disk.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { FromShellUi, ToShellUi } from '../../shared/shell/ui-messages'
import { dialogFolders } from './dialog-folders'
import { RecentFolders } from './recent-folders'
import { ShellUi } from './shell-ui'

const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
afterAll(() => rmSync(home, { recursive: true }))

/**
 * Has no `dismissButton`; the tests add it where they ask.
 */
const question = { title: 'Close?', buttons: ['Cancel', 'Close'], defaultButton: 0 }

function startUi() {
  const told: ToShellUi[] = []
  const recentFolders = new RecentFolders(() => home)
  const idle = vi.fn()
  const ui = new ShellUi({
    folders: dialogFolders({ home, documents: home, downloads: home }, () => recentFolders.list()),
    recentFolders,
    documentsFolder: () => home,
    showsWorkbench: () => true,
    // Resolves without bringing a page, so a test itself decides when the script says that it is
    // ready.
    needPage: async () => undefined,
    tell: (message) => told.push(message),
    idle,
    chooseMenuItem: (item) => {
      if (item.kind === 'command') item.choose()
    },
  })
  // Goes through JSON because `receive` takes text.
  const say = (message: FromShellUi) => ui.receive(JSON.stringify(message))
  return { ui, told, say, idle }
}

test('a question waits for a page, survives its reload, and takes one answer', async () => {
  const { ui, told, say, idle } = startUi()
  const answer = ui.ask({ ...question, dismissButton: 0 })
  // The question is kept but not told, as no script has said that it is ready.
  expect(told).toEqual([])
  say({ type: 'ready' })
  ui.forgetPage()
  say({ type: 'ready' })
  const asked = told.filter((message) => message.type === 'ask')
  // One message for each `ready`, with the same id, so an answer fits whichever page it comes
  // from.
  expect(asked).toHaveLength(2)
  expect(asked[1]).toEqual(asked[0])

  const id = asked[0]?.id ?? 0
  say({ type: 'answer', id, button: 1 })
  // The first answer has removed the question, so this one finds nothing to close. It neither
  // changes the result nor calls `idle` again.
  say({ type: 'answer', id, button: 0 })
  expect(await answer).toBe(1)
  expect(idle).toHaveBeenCalledOnce()
  ui.forgetPage()
  say({ type: 'ready' })
  expect(told.filter((message) => message.type === 'ask')).toHaveLength(2)
})

test('without a window every open question counts as dismissed', async () => {
  const { ui } = startUi()
  const answers = [
    ui.ask({ ...question, dismissButton: 0 }),
    ui.chooseOpen({ title: 'Open data files', kind: 'files' }),
    ui.chooseSave({ suggestedPath: 'orders.csv' }),
  ]
  ui.dismissAll()
  // Each kind has its own way of being dismissed: the dismiss button's index, no paths, and no
  // path.
  expect(await Promise.all(answers)).toEqual([0, [], undefined])
})

test('the next file dialog starts where the last file was chosen', async () => {
  const { ui, told, say } = startUi()
  say({ type: 'ready' })
  const chosen = ui.chooseOpen({ title: 'Open', kind: 'file' })
  // Ids are counted from 1 in each `ShellUi`, so the first question has this one.
  say({ type: 'chosen-files', id: 1, paths: [join(home, 'exports', 'orders.csv')] })
  expect(await chosen).toEqual([join(home, 'exports', 'orders.csv')])
  void ui.chooseSave({ suggestedPath: 'copy.db' })
  // A bare name says nothing of a folder, so the dialog starts in `exports`, where the last file
  // was chosen. The absolute path below brings its own folder, which wins over the remembered one.
  expect(told.at(-1)).toMatchObject({ folder: join(home, 'exports'), name: 'copy.db' })
  void ui.chooseSave({ suggestedPath: join(home, 'backups', 'copy.db') })
  expect(told.at(-1)).toMatchObject({ folder: join(home, 'backups'), name: 'copy.db' })
})

test('a menu item does its work, and the disk is asked in words', async () => {
  const { ui, told, say } = startUi()
  const choose = vi.fn()
  ui.showMenu([
    { label: 'File', items: [{ kind: 'separator' }, { kind: 'command', label: 'New', choose }] },
  ])
  // Positions count from 0 and include the separator, so item 1 is the command.
  say({ type: 'menu-chosen', menu: 0, item: 1 })
  expect(choose).toHaveBeenCalledOnce()
  const params = { folder: join(home, 'gone') }
  say({ type: 'request', request: 7, name: 'list-folder', params })
  // The refusal comes after the disk has answered, hence the wait; it carries the number of its
  // request.
  await vi.waitFor(() =>
    expect(told.at(-1)).toEqual({
      type: 'refusal',
      request: 7,
      message: 'The folder gone cannot be opened: it does not exist.',
    }),
  )
})
