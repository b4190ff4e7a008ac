// Changing a table's rows with the keyboard, from the first typed letter to what the server holds.

import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { commitInWindow } from './support/commit-in-window'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string
/**
 * The order is that of the columns in the grid and in CREATE TABLE, since cell() turns a name into
 * a position. A name that is not listed gives -1, which nth() takes as the last cell.
 */
const columns = ['id', 'name', 'mood', 'seen', 'ok', 'doc', 'tags', 'raw']

// The tests share one window and one table and run in order, so each starts from the rows that the
// ones before it left.
beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // The values are ones that a careless round trip spoils: CR LF in a text, microseconds, an
  // integer above 2^53, a NULL inside an array. CASE has no ELSE, so row 1 alone has bytes, 5000
  // of them, and the others have NULL.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TYPE mood AS ENUM ('calm', 'tense');
     CREATE TABLE cases (id int PRIMARY KEY, name text, mood mood, seen timestamptz, ok bool,
       doc jsonb, tags text[], raw bytea);
     INSERT INTO cases SELECT i, E'first\\r\\nsecond', 'calm', '2026-05-04 10:26:31.123456+00', true,
       '{"n": 9007199254740993, "s": "x"}', '{a,NULL}',
       CASE i WHEN 1 THEN decode(repeat('ab', 5000), 'hex') END FROM generate_series(1, 5) i`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('cases')
  await page.keyboard.press('Enter')
  await cell(1, 'name').click()
  await page.keyboard.press('F2') // editing is locked, and the message offers to unlock it
  await page.getByRole('status').filter({ hasText: 'Editing is locked' }).waitFor()
  await page.getByRole('button', { name: 'Unlock' }).click()
})
afterAll(() => app.quit())

const cell = (row: number, column: string) =>
  app.page
    .getByRole('grid', { name: 'cases rows' })
    .getByRole('row')
    .nth(row)
    .getByRole('gridcell')
    .nth(columns.indexOf(column))
const press = async (...keys: string[]) => {
  for (const key of keys) await app.page.keyboard.press(key)
}
const type = (text: string) => app.page.keyboard.type(text)
const editor = (column: string) => app.page.getByRole('dialog', { name: `Edit ${column}` })
/**
 * The casts make the server write the values out. Parsed by JavaScript, 9007199254740993 would be
 * rounded and the microseconds of a moment cut off.
 */
const stored = () =>
  runOnPostgres(
    'postgres18',
    database,
    `SELECT id, name, mood, seen::text, ok, doc::text, tags::text, raw::text FROM cases ORDER BY id`,
  )

test('cells of every kind, a new row and a deleted one are saved together', async () => {
  // first has id 1 and others holds ids 2 to 5, so others[0] is the row deleted below and
  // others[1] the one that is copied.
  const [first, ...others] = await stored()
  await cell(1, 'name').click()
  await press('F2')
  await type('!')
  await press('Tab') // to the mood, which has a list
  await press('F2')
  await editor('mood').waitFor()
  // ArrowDown goes from calm to tense, Tab takes it and moves on to seen, and F2 opens that.
  await press('ArrowDown', 'Tab', 'F2')
  // The field is filled to the millisecond, .123, yet the cell must then show .123456: the digits
  // beyond the field are kept from the old value.
  await editor('seen').getByLabel('Date and time').fill('2027-01-02T10:26:31.123')
  await press('Tab')
  await expect.poll(() => cell(1, 'seen').textContent()).toBe('2027-01-02 10:26:31.123456')
  await press('F2', 'f', 'Tab', 'F2')

  await editor('doc').getByRole('tab', { name: 'Tree' }).click()
  await editor('doc').getByRole('button', { name: '"x"' }).click()
  await type('true')
  // Enter ends the value in the tree, Control+Enter the whole document. Tab and F2 then open the
  // tags, where the NULL after element 1 is left alone.
  await press('Enter', 'Control+Enter', 'Tab', 'F2')
  await editor('tags').getByLabel('Element 1', { exact: true }).fill('a b')
  await press('Control+Enter')

  await cell(2, 'id').click()
  // The row stays in place until the refresh, so the copy made next is row 6 and not row 5.
  await press('Control+Backspace')
  await cell(3, 'id').click()
  await press('Control+d') // a copy, with a key of its own
  await expect.poll(() => cell(6, 'id').textContent()).toBe('3')
  await cell(6, 'id').click()
  await type('6x')
  await app.page.getByRole('alert').getByText('Expected a whole number').waitFor()
  await press('Enter')
  await expect.poll(() => cell(6, 'id').getAttribute('aria-invalid')).toBe('true')
  await type('6')
  await commitInWindow(app.page) // while it is still being typed
  expect(await cell(6, 'id').textContent()).toBe('6') // the deleted row is still shown, so that no other moves
  await app.page.getByRole('button', { name: 'Refresh' }).click()
  // With id 2 gone the rows are 1, 3, 4, 5, 6, which puts the copy in fifth place.
  await expect.poll(() => cell(5, 'id').textContent()).toBe('6')

  const changed = {
    ...first,
    name: 'first\r\nsecond!',
    mood: 'tense',
    ok: false,
    seen: '2027-01-02 10:26:31.123456+00',
    tags: '{"a b",NULL}',
    doc: '{"n": 9007199254740993, "s": true}',
  }
  // slice(1) leaves out the deleted id 2. The copy equals the row with id 3 in all but its key.
  expect(await stored()).toEqual([changed, ...others.slice(1), { ...others[1], id: 6 }])
})

test('the first label can be chosen for a cell that has none', async () => {
  await cell(1, 'mood').click()
  // The first shortcut empties the cell, which held tense since the test before, so that the list
  // opens with no label chosen.
  await press('Control+Shift+Backspace', 'F2')
  await editor('mood').getByRole('option', { name: 'calm' }).dblclick()
  await commitInWindow(app.page)
  expect((await stored())[0]?.mood).toBe('calm')
})

test('labels, moments and documents are typed over like a text, and undo stays with the grid', async () => {
  // The rows are now ids 1, 3, 4, 5, 6, so this is id 4, found at index 2 of stored().
  await cell(3, 'mood').click()
  await press('Control+a') // all cells are selected, and this one is still typed into
  await type('tense')
  await press('Enter')
  await cell(3, 'mood').click()
  await type('tense') // what it is already, and yet the next value belongs to the next cell
  await press('Tab')
  await type('2030-05-06 07:08:09+00')
  await press('Enter', 'Control+z') // the browser would take back what was searched in the sidebar
  const search = app.page.getByRole('searchbox', { name: 'Search tables' })
  expect(await search.inputValue()).toBe('cases')
  await cell(3, 'doc').click()
  await type('30')
  await press('Tab') // as from any other cell
  await type('{new,b}')
  await press('Tab')
  await type('0a0b')
  await press('Enter')
  await cell(4, 'raw').click()
  // One hex digit is half a byte. The editor must stay open with its message, and Escape then
  // leaves the cell as it was.
  await type('1')
  await press('Control+Enter') // half a byte is not taken for none
  await editor('raw').getByText('Not valid hex').waitFor()
  await press('Escape')
  // This is the row with 5000 bytes, whose editor can be looked at but not typed into.
  await cell(1, 'raw').click()
  await type('1')
  await editor('raw').getByText('Read-only').waitFor()
  await press('Tab', 'Enter') // to the button that closes it
  await editor('raw').waitFor({ state: 'detached' })
  await commitInWindow(app.page)
  expect((await stored())[2]).toMatchObject({
    mood: 'tense',
    seen: '2030-05-06 07:08:09+00',
    doc: '30',
    tags: '{new,b}',
    raw: '\\x0a0b',
  })
})

test('a copied value is pasted as one, line break included, and no row moves', async () => {
  const before = await stored()
  await cell(1, 'name').click() // its value has two lines
  // Measured before the paste, because a value with a line break could make row 2 taller and push
  // row 5 down.
  const place = await cell(5, 'name').boundingBox()
  const devTools = await app.page.context().newCDPSession(app.page)
  // Copying under a Russian layout.
  const copy = { key: 'с', code: 'KeyC', windowsVirtualKeyCode: 67, modifiers: 2 }
  // The key is a Cyrillic letter and modifiers 2 is Ctrl, so the shortcut has to be known by the
  // place of the key, KeyC, and not by its letter.
  await devTools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...copy })
  await devTools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...copy })
  await cell(2, 'name').click()
  await app.pressKeys('ctrl+v')
  await app.page.getByText('Pasted: 1 cell').waitFor()
  expect(await cell(5, 'name').boundingBox()).toEqual(place)
  await commitInWindow(app.page)
  const copied = before.with(1, { ...before[1], name: before[0]!.name })
  expect(await stored()).toEqual(copied)
})

test('a letter that several keys make is typed on a selected cell as in a field', async () => {
  await cell(1, 'name').click()
  const devTools = await app.page.context().newCDPSession(app.page)
  const composed = { text: '´', selectionStart: 1, selectionEnd: 1 }
  // This begins a composition with no ordinary key press before it. The field has to open on that
  // and keep the accent, which insertText then replaces by the finished letter.
  await devTools.send('Input.imeSetComposition', composed)
  const field = app.page.getByLabel('Cell value')
  await expect.poll(() => field.inputValue()).toBe('´')
  await devTools.send('Input.insertText', { text: 'É' })
  await type('mile')
  expect(await field.inputValue()).toBe('Émile')
  await press('Escape')
  await field.waitFor({ state: 'detached' })
})

test('a value that the server refuses comes back to its cell, and nothing else is lost', async () => {
  const before = await stored()
  await cell(2, 'name').click()
  await type('kept')
  await press('Enter')
  await cell(3, 'id').click()
  // A whole number, so the cell accepts it, but above 2147483647, the largest int, so the server
  // does not.
  await type('99999999999')
  await press('Control+s')
  const alert = app.page
    .getByRole('alert')
    .filter({ hasText: 'Commit failed — nothing was saved.' })
  await alert.getByText('out of range').waitFor()
  // The name typed in row 2 belongs to the same commit and must not have been saved alone.
  expect(await stored()).toEqual(before)
  // The selection is moved away first, so that 7 can reach the refused id only if the button
  // brings it back.
  await cell(1, 'name').click()
  await alert.getByRole('button', { name: 'Show cell' }).click()
  await type('7')
  await press('Control+s')
  // Id 4 became 7 and so sorts last. Index 1 is still id 3, whose staged name was saved with it.
  await expect.poll(async () => (await stored()).map(({ id }) => id)).toEqual([1, 3, 5, 6, 7])
  expect((await stored())[1]).toMatchObject({ name: 'kept' })
})
