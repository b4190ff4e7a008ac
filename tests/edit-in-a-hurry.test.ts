// Editing cells faster than the window draws and the server answers: nothing that was typed is lost, and
// nothing lands in another place.

import pg from 'pg'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { commitInWindow, nothingStaged } from './support/commit-in-window'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { shellScreen } from './support/shell-screen'

let app: RunningApplication
let database: string
/**
 * In the order of CREATE TABLE, for cell() looks up positions here. The table copies has the same
 * columns, so the list serves both.
 */
const columns = ['id', 'name', 'ok', 'day', 'doc']

// Both tables start with the same three rows. The tests change notes one after the other, and each
// expects what the last one left.
beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE notes (id int PRIMARY KEY, name text, ok bool, day date, doc jsonb);
     INSERT INTO notes SELECT i, 'old', true, NULL, '{"n": 1.10}' FROM generate_series(1, 3) i;
     CREATE TABLE copies (LIKE notes INCLUDING ALL);
     INSERT INTO copies SELECT * FROM notes`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.getByRole('treeitem', { name: 'notes' }).click()
  await cell(1, 'id').waitFor()
  await page.getByRole('button', { name: 'Click to allow edits.' }).click()
})
afterAll(() => app.quit())

/**
 * The grid is found by the name of its table, because a later test shows notes and copies side by
 * side.
 */
const cell = (row: number, column: string, table = 'notes') =>
  app.page
    .getByRole('grid', { name: `${table} rows` })
    .getByRole('row')
    .nth(row)
    .getByRole('gridcell')
    .nth(columns.indexOf(column))

/** All at once, so that no frame is drawn between two of them. */
const burst = (...keys: string[]) => Promise.all(keys.map((key) => app.page.keyboard.press(key)))

/**
 * The value can be any SQL expression over the row. The result is a plain list in the order of the
 * ids.
 */
const stored = async (value: string, table = 'notes') =>
  (
    await runOnPostgres('postgres18', database, `SELECT ${value} AS v FROM ${table} ORDER BY id`)
  ).map(({ v }) => v)

/** The server answers nothing about the table until this is done. */
async function whileLocked(act: () => Promise<unknown>): Promise<void> {
  // A connection of its own, as the lock has to belong to someone other than the window. LOCK
  // TABLE without a mode is the strictest one, so that even reading waits.
  const other = new pg.Client({ ...servers.postgres18, database })
  await other.connect()
  try {
    await other.query('BEGIN; LOCK TABLE notes')
    await act()
  } finally {
    // Ending the connection drops the open transaction and its lock, also when act() has thrown.
    // Otherwise the window would wait on into the next test.
    await other.end()
  }
}

test('keys that come before the next frame reach the next cell and its editor', async () => {
  const devTools = await app.page.context().newCDPSession(app.page)
  await cell(1, 'name').click()
  // A slower processor makes it likelier that several keys arrive before the window has drawn the
  // effect of the first.
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  // Row 1 gets one. In row 2, no is dropped by Escape, two is kept, ok becomes false and the day
  // is set. Enter leads to row 3, where Home and Tab go to the name for three.
  await burst(
    ...[...'one', 'Enter', ...'no', 'Escape', ...'two', 'Tab'],
    ...['F2', 'f', 'Tab', 'F2', ...'2027-01-02', 'Enter'],
    ...['F2', 'Escape', 'Home', 'Tab', ...'three'],
  )
  await devTools.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  await commitInWindow(app.page)
  // concat_ws skips NULL, so rows 1 and 3, which have no day, end with their t.
  expect(await stored(`concat_ws(' ', name, ok, day)`)).toEqual([
    'one t',
    'two f 2027-01-02',
    'three t',
  ])
})

test('a document is replaced before its text has come, and is never changed from a guess', async () => {
  const { keyboard } = app.page
  const field = app.page.getByRole('textbox', { name: 'JSON' })
  await cell(1, 'doc').click()
  await whileLocked(async () => {
    // The old document cannot arrive while the table is locked. Replacing the whole of it needs no
    // knowledge of it, so [1] is taken at once.
    for (const key of ['F2', 'Control+a', ...'[1]', 'Control+Enter']) await keyboard.press(key)
    for (const key of ['ArrowDown', 'F2', 'Control+a']) await keyboard.press(key)
    // The second editor has to stay empty for as long as it does not know its document.
    await expect.poll(() => field.inputValue()).toBe('')
  })
  // The document arrives once the lock is gone, with 1.10 as the server wrote it. The Control+a
  // from before must still cover it, or [2] would be added to the old text instead of replacing
  // it.
  await expect.poll(() => field.inputValue()).toBe('{"n": 1.10}')
  await keyboard.type('[2]')
  await commitInWindow(app.page)
  expect(await stored('doc::text')).toEqual(['[1]', '[2]', '{"n": 1.10}'])
})

test('typing goes on in a new row while that row is saved', async () => {
  const { keyboard } = app.page
  await cell(3, 'id').click()
  await keyboard.press('Control+d')
  await cell(4, 'id').click()
  // The commit of the new row hangs on the lock while Tab moves on to the name and fo is typed
  // there.
  await whileLocked(async () => {
    for (const key of ['4', 'Control+s', 'Tab', ...'fo']) await keyboard.press(key)
  })
  // The row is saved at this point, and fo is still in its editor. Then ur must go on in the same
  // text, so that a second commit saves four.
  await nothingStaged(app.page)
  await keyboard.type('ur')
  await commitInWindow(app.page)
  expect(await stored('name')).toEqual(['one', 'two', 'three', 'four'])
})

test('an editor whose row was deleted by others takes nothing that is meant for other cells', async () => {
  const { page } = app
  // The window is not told, and goes on showing row 4.
  await runOnPostgres('postgres18', database, 'DELETE FROM notes WHERE id = 4')
  await cell(4, 'name').click()
  await whileLocked(async () => {
    await page.keyboard.type('five')
    await page.keyboard.press('Control+s')
    // The commit of five is still waiting when the id of the same row is opened and 5 is typed
    // into it.
    await cell(4, 'id').click()
    await page.keyboard.type('5')
  })
  await page.getByRole('button', { name: 'Review', exact: true }).waitFor() // the server has lost the row
  // Leaving the editor would stage 5, but its row is gone. The text has to be reported, and must
  // not land in row 3, which is typed into next.
  await cell(3, 'name').click()
  await page.getByText('not staged: 5').waitFor()
  await page.keyboard.type('3')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Review', exact: true }).click()
  await page.getByRole('button', { name: 'Drop my change' }).click()
  await commitInWindow(page)
  expect(await stored('name')).toEqual(['one', 'two', '3'])
})

test('what is typed beside the grid for a row that others have deleted is shown, and not lost', async () => {
  const { page } = app
  await runOnPostgres('postgres18', database, `INSERT INTO notes VALUES (4, 'four')`)
  await page.keyboard.press('Control+r')
  await cell(4, 'name').filter({ hasText: 'four' }).click()
  await runOnPostgres('postgres18', database, 'DELETE FROM notes WHERE id = 4')
  await whileLocked(async () => {
    await page.keyboard.type('five')
    await page.keyboard.press('Control+s')
    // This opens the field for the name in the region beside the grid, while the commit of five is
    // still waiting.
    await page.getByRole('region', { name: 'name' }).hover()
    await page.getByRole('button', { name: 'Edit name' }).click()
    await page.keyboard.type('si')
  })
  await page.getByRole('button', { name: 'Review', exact: true }).waitFor() // the server has lost the row
  // The x comes after the row was found missing, and si before it. The message must show six, so
  // the field has to outlive its row.
  await page.keyboard.type('x')
  await page.keyboard.press('Enter')
  await page.getByText('deleted while you were typing — not staged: six').waitFor()
  await page.getByRole('button', { name: 'Dismiss' }).click()
  await page.getByRole('button', { name: 'Review', exact: true }).click()
  await page.getByRole('button', { name: 'Drop my change' }).click()
  await nothingStaged(page)
})

test('a press on a cell counts while a dialog still fades', async () => {
  const { page } = app
  await cell(1, 'name').click()
  // The place is taken before the dialog opens. A click through the locator would wait until
  // nothing covers the cell, whereas mouse.click presses right away.
  const { x, y } = (await cell(2, 'name').boundingBox())!
  await page.getByRole('button', { name: 'Row', exact: true }).click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await page.mouse.click(x + 5, y + 5)
  await expect.poll(() => cell(2, 'name').getAttribute('aria-selected')).toBe('true')
})

test('a table that is closed while it saves goes once it has saved', async () => {
  const { page } = app
  const tab = page.getByRole('tab', { name: 'notes' })
  await cell(3, 'name').click()
  await whileLocked(async () => {
    await page.keyboard.type('three')
    await page.keyboard.press('Control+s')
    // The tab is closed while its commit waits for the lock. It must stay until the answer has
    // come, or a failure would have nowhere to be shown.
    await page.keyboard.press('Control+w')
    await page.locator('.monaco-editor').waitFor() // the next tab is in front
    expect(await tab.isVisible()).toBe(true)
  })
  await tab.waitFor({ state: 'detached' })
  expect(await stored('name')).toEqual(['one', 'two', 'three'])
  // The table is opened again for the tests that follow.
  await page.getByRole('treeitem', { name: 'notes' }).click()
  await cell(1, 'id').waitFor()
})

test('a click on another tab or pane stages the value in the table where it was typed', async () => {
  const { page } = app
  const tab = (name: string) => page.getByRole('tab', { name })
  await cell(1, 'name').click()
  await page.keyboard.type('by tab')
  // There was no Enter, so by tab is still in its editor when the other tab comes to the front.
  await tab('query-1.sql').click()
  await page.getByRole('treeitem', { name: 'copies' }).click()
  await cell(1, 'id', 'copies').waitFor()
  // The split puts the two tables side by side, so that the second half can click from one grid
  // straight into the other.
  await page.keyboard.press('Control+k')
  await page.keyboard.type('split')
  await page.getByRole('option', { name: /^Split/ }).click()
  await tab('notes').click()

  await cell(2, 'name').click()
  await page.keyboard.type('by pane')
  await cell(1, 'id', 'copies').click()
  await cell(3, 'ok').dblclick()
  await page.keyboard.press('f')
  await cell(1, 'id', 'copies').click()
  await nothingStaged(app.page) // the edit belongs to the other tab
  // The focus goes back to the pane of notes before the commit, since the edits were staged there.
  await cell(1, 'id').click()
  await commitInWindow(app.page)
  // Row 2 has f from the first test. Row 3 gets its f here, by the key pressed in the open editor.
  const expected = ['by tab t', 'by pane f', 'three f']
  expect(await stored(`concat_ws(' ', name, ok)`)).toEqual(expected)
})

test('closing and reloading ask for what is still being typed', async () => {
  const { page } = app
  const screen = await shellScreen(page)
  await cell(1, 'name').click()
  // Without Enter nothing is staged yet, and still the question has to count half as one edit.
  await page.keyboard.type('half')
  await page.keyboard.press('Control+q')
  await screen.shows('alertdialog Close Ketrel')
  await screen.shows('StaticText You have 1 unsaved grid edit.')
  await screen.press('Escape')

  await page.getByRole('button', { name: 'Row', exact: true }).first().click()
  // This text is in a field of the dialog and not in the grid, and so is reported in other words
  // than an edit.
  await page.getByRole('dialog').getByRole('textbox').first().fill('9')
  await page.keyboard.press('Control+Alt+r')
  await screen.shows('alertdialog Reload Ketrel') // a reload would keep the staged edit, but not this text
  await screen.shows('StaticText You have text in an open field that was not saved.')
  await screen.press('Escape')
  expect(await page.getByRole('dialog').getByRole('textbox').first().inputValue()).toBe('9')
})
