// The menu bar, the message boxes and the file dialogs, answered as a user answers them.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi } from '../src/shared/bridge/ketrel-api'
import type { ShownMenu } from '../src/shared/shell/ui-messages'
import { startApplication, type RunningApplication } from './support/application'
import { shellScreen, type ShellScreen } from './support/shell-screen'

declare const ketrel: KetrelApi

const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
const exportsFolder = join(home, 'Documents', 'exports')
let app: RunningApplication
let screen: ShellScreen
/**
 * The folder test uses -1 itself, and each case of the table below counts one down, from -2 on. No
 * number comes twice, so an earlier answer cannot pass for a later one.
 */
let lastId = -1 // of the questions that a test asks in the shell's place

beforeAll(async () => {
  mkdirSync(exportsFolder, { recursive: true })
  // Two files of the wanted type, one of another type and a hidden one: the counts in the first
  // test follow from these.
  for (const name of ['items.csv', 'orders.csv', 'notes.txt', '.draft.csv']) {
    writeFileSync(join(exportsFolder, name), 'id\n1\n')
  }
  app = await startApplication(undefined, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') })
  screen = await shellScreen(app.page)
})

afterAll(async () => {
  await app?.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * Keeps the options that end in a time such as 14:05 and drops all other words on the screen.
 */
const files = async () =>
  (await screen.read()).filter((words) => /^option .+\d\d:\d\d$/.test(words))

test('several files are found by path, letters and type, and opened with the keyboard alone', async () => {
  // Not awaited here, because the promise is settled only by the answer to the dialog. Waiting at
  // this point would never end.
  const picked = app.page.evaluate(() => ketrel.conn.pickDataFiles('files'))
  await screen.shows('dialog Open data files')
  await app.page.keyboard.type('~/Documents/ex')
  await screen.shows('option exports/')
  await screen.press('Tab', 'Enter')
  await expect.poll(files).toHaveLength(3) // the hidden draft counts, but files of other types do not
  await screen.press('Control+h')
  // Control+h hides the dot file, which leaves items.csv and orders.csv.
  await expect.poll(files).toHaveLength(2)
  // The selection grows and shrinks again before Control+a takes everything that is visible. The
  // button's count shows that the hidden file is not among it.
  await screen.press('i', 'Shift+ArrowDown', 'Shift+ArrowUp', 'Control+a')
  await screen.shows('button Open 2 files')
  await screen.press('Enter')
  const { files: paths = [] } = (await picked) ?? {}
  // Sorted, so that the order of selection does not matter.
  expect([...paths].sort()).toEqual(
    ['items.csv', 'orders.csv'].map((name) => join(exportsFolder, name)),
  )
})

test('a file is saved in a new folder, and replaced only when the user says so', async () => {
  // A function, because the question is asked twice: once for a new file and once for one that
  // exists.
  const exportLog = () => app.page.evaluate(() => ketrel.audit.export({ format: 'csv' }))
  const saved = exportLog()
  await screen.shows('dialog Export audit log')
  await screen.press('Control+Shift+N')
  await app.page.keyboard.type('archive')
  await screen.press('Enter')
  // No files in the list means that the dialog has gone into the new folder.
  await expect.poll(files).toHaveLength(0)
  await screen.shows('textbox Name')
  await screen.press('Control+a')
  // Only “log” is typed, and the file becomes log.csv: the ending is added to the name.
  await app.page.keyboard.type('log')
  await screen.press('Enter')
  // Nothing in this test goes to the exports folder. The dialog begins there because the test
  // before ended there.
  const path = join(exportsFolder, 'archive', 'log.csv')
  expect(await saved).toMatchObject({ ok: true, path })

  // Known content makes it visible whether the file was written.
  writeFileSync(path, 'older')
  const again = exportLog()
  await screen.shows('option log.csv')
  await screen.click('option log.csv')
  await screen.press('Control+Enter')
  await screen.shows('alertdialog Replace log.csv?')
  // The focus is on “Cancel”, so that an Enter pressed out of habit does not replace the file.
  expect(await screen.focused()).toBe('button Cancel')
  // Escape closes only this question. The save dialog stays open behind it, so “Save” can be
  // clicked again.
  await screen.press('Escape')
  expect(readFileSync(path, 'utf8')).toBe('older')
  await screen.click('button Save')
  await screen.click('button Replace')
  expect(await again).toMatchObject({ ok: true, path })
  expect(readFileSync(path, 'utf8')).not.toBe('older')
})

test('a folder is chosen by its path, and a wrong one is explained', async () => {
  const question = { title: 'Open workspace folder', kind: 'folder' } as const
  await screen.tell({ type: 'choose-open', id: -1, question, folder: join(home, 'gone') })
  await screen.shows('option Documents') // the folder of the last time is gone, so it begins at home
  await app.page.keyboard.type('~/Documents/nowhere')
  await screen.press('Enter')
  // The message names the full path, with the home folder in place of the tilde.
  await screen.shows(`StaticText There is no folder ${home}/Documents/nowhere. Check the spelling.`)
  await screen.press('Control+a')
  await app.page.keyboard.type('~/Documents/exp')
  // “exp” is enough to get to exports. The folder archive in it comes from the test before, and
  // the next Enter chooses exports itself.
  await screen.press('Enter')
  await screen.shows('option archive')
  await screen.press('Enter')
  await expect.poll(screen.said).toEqual({ type: 'chosen-files', id: -1, paths: [exportsFolder] })
})

// Texts are typed, names in angle brackets are pressed.
test.each([
  ['save', '<Enter>', 'report.csv'],
  ['save', '<Alt+ArrowUp>above<Enter>', '../above.csv'],
  ['save', '<Control+l>~/Doc<Tab><Enter>moved<Enter>', '../moved.csv'],
  ['save', '<Control+l>~/Documents/<Shift+Tab><Enter>', '../report.csv'],
  ['save', '<Control+Shift+N>2026<Enter>new<Enter>', '2026/new.csv'],
  ['save', '<Control+l>~/nowhere/<Enter><Enter>', /There is no folder .+nowhere/],
  ['save', '<Control+Shift+N>items.csv<Enter><Enter>', /The folder items.csv was not created/],
  ['file', 'or<Enter>', 'orders.csv'],
  ['file', '<Backspace>ex<Enter>it<Enter>', 'items.csv'],
  ['file', '~/Documents/exp<Enter>n<Enter>', 'notes.txt'],
  ['file', '~/Documents/exports/n<Tab><Control+a><Control+x><Tab><Control+v><Enter>', 'notes.txt'],
  ['folder', '<Alt+ArrowUp><Control+Enter>', '.'],
] as const)('keys that are quicker than the disk: %s %s', async (kind, keys, outcome) => {
  const id = --lastId
  const folder = exportsFolder
  app.process.kill('SIGSTOP') // the application reads the disk, so no answer comes while it is stopped
  try {
    await screen.tell(
      kind === 'save'
        ? { type: 'choose-save', id, folder, name: 'report.csv', question: { suggestedPath: '' } }
        : { type: 'choose-open', id, folder, question: { title: 'Open', kind } },
    )
    // Splits the keys into names and texts. “or<Enter>” gives “or”, for which the group is empty
    // and which is typed, and then “Enter”, which is pressed.
    for (const [text, key] of keys.matchAll(/<([^<>]+)>|[^<]+/g)) {
      await (key ? screen.press(key) : app.page.keyboard.type(text))
    }
  } finally {
    // In `finally`, because a process left stopped would answer nothing any more, and the tests
    // that follow would hang. From here on the dialog has to work through the keys in the order
    // they came.
    app.process.kill('SIGCONT')
  }
  // A pattern stands for a message that must appear, after which the dialog is cancelled and the
  // answer has no paths.
  if (typeof outcome !== 'string') {
    await expect.poll(screen.read).toContainEqual(expect.stringMatching(outcome))
    await screen.click('button Cancel')
  }
  // `join` resolves the dots: “../above.csv” becomes above.csv in Documents, and “.” is the
  // exports folder itself.
  const paths = typeof outcome === 'string' ? [join(folder, outcome)] : []
  await expect.poll(screen.said).toEqual({ type: 'chosen-files', id, paths })
})

test('the page neither hears nor answers a question', async () => {
  const { page } = app
  await page.evaluate(() => {
    const heard: string[] = []
    Object.assign(window, { heard })
    for (const type of ['keydown', 'input', 'paste', 'click']) {
      // The last argument asks for the capture phase for all types but click. Only real input is
      // recorded, so the events that the page makes up further down do not count.
      addEventListener(type, (event) => event.isTrusted && heard.push(type), type !== 'click')
    }
  })
  const picked = page.evaluate(() => ketrel.conn.pickFile('Choose a key'))
  await screen.shows('dialog Choose a key')
  await screen.click('combobox Folder')
  await page.keyboard.type('/etc')
  await page.evaluate(() => {
    for (const key of ['Enter', 'Escape']) {
      // These keys come from the page's own script. The dialog must ignore them: Enter may not
      // confirm it and Escape may not close it.
      const press = new KeyboardEvent('keydown', { key, bubbles: true, composed: true })
      document.activeElement?.dispatchEvent(press)
    }
  })
  await screen.shows('dialog Choose a key')
  // The list has to be empty although a path was typed and the dialog was clicked.
  expect(await page.evaluate(() => 'heard' in window && window.heard)).toEqual([])
  await screen.click('button Cancel')
  // A cancelled choice arrives as null.
  expect(await picked).toBeNull()
})

test('the menu opens by key and pointer, and its shortcuts wait for the page', async () => {
  const menus: ShownMenu[] = [
    { label: 'File', items: [{ kind: 'item', label: 'Quit', shortcut: 'CmdOrCtrl+Q' }] },
    {
      label: 'View',
      items: [
        { kind: 'item', label: 'Zoom' },
        { kind: 'separator' },
        { kind: 'item', label: 'Full screen', shortcut: 'F11' },
      ],
    },
  ]
  // Positions count from 0 and separators count too, so “Full screen” is item 2 of menu 1.
  const chosen = (menu: number, item: number) => ({ type: 'menu-chosen', menu, item })
  await screen.tell({ type: 'menu-bar', menus })
  // F10 goes to the menu bar and the right arrow to “View”. Down lands on “Zoom”, and from there
  // up goes round to the last item.
  await screen.press('F10', 'ArrowRight', 'ArrowDown', 'ArrowUp')
  expect(await screen.focused()).toBe('menuitem Full screen F11')
  await screen.press('Enter')
  await expect.poll(screen.said).toEqual(chosen(1, 2))
  // Alt and the first letter open “View”, and Enter takes its first item.
  await screen.press('Alt', 'v', 'Enter')
  await expect.poll(screen.said).toEqual(chosen(1, 0))
  await screen.click('menuitem File')
  await screen.click('menuitem Quit')
  await expect.poll(screen.said).toEqual(chosen(0, 0))

  await screen.press('F11')
  await expect.poll(screen.said).toEqual(chosen(1, 2))
  await app.page.evaluate(() => {
    document.body.addEventListener('keydown', (event) => {
      // The page stops all keys from travelling further but refuses only F11. A shortcut is
      // withheld only when the page prevents the default.
      event.stopPropagation()
      if (event.key === 'F11') event.preventDefault()
    })
  })
  // The answer must be that of “Quit”. If F11 had gone through as well, the last answer would be
  // chosen(1, 2), as before.
  await screen.press('Control+q', 'F11')
  await expect.poll(screen.said).toEqual(chosen(0, 0))
})
