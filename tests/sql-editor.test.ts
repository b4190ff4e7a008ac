// From the first letter of a statement to its rows, its error and its end.

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { connectInWindow } from './support/connect-in-window'
import { paste } from './support/paste'
import { countSleepers, createPostgresDatabase, runOnPostgres } from './support/servers'

/**
 * One window serves most tests in turn, so each leaves it with a free connection and the focus in
 * the editor. The last test puts a restarted application here, which afterAll then quits.
 */
let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // The foreign key is what the join is completed from. The one order has a total of 20, so it
  // passes the filter of the first test.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE customers (id int PRIMARY KEY, name text);
     CREATE TABLE orders (id int, customer_id int REFERENCES customers, total int);
     INSERT INTO customers VALUES (1, 'Ilse');
     INSERT INTO orders VALUES (7, 1, 20)`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  // Gives the editor the focus, which write relies on.
  await page.locator('.monaco-editor .view-lines').click()
})
afterAll(() => app.quit())

/**
 * A function and not a fixed locator, so that it follows app when that changes.
 */
const rows = () => app.page.getByRole('grid').getByRole('row')
/**
 * Finds only the outlined line of the list. Once it shows, Tab is sure to take this suggestion and
 * no other.
 */
const suggestion = (hasText: string) => app.page.locator('.suggest-widget .focused', { hasText })

/** The editor keeps its lines in the order in which it drew them. */
const shownText = () =>
  app.page.locator('.view-line').evaluateAll((lines: HTMLElement[]) =>
    lines
      .sort((a, b) => a.offsetTop - b.offsetTop)
      .map((line) => line.textContent.replaceAll('\u00a0', ' '))
      .join('\n'),
  )

/**
 * Types key by key, so indentation, closing brackets and suggestions all have their say. Tests
 * that need a text exactly as given use paste instead.
 */
async function write(sql: string) {
  const { keyboard } = app.page
  await keyboard.press('Control+a')
  await keyboard.press('Delete')
  await keyboard.type(sql)
}

test('a join is completed from its foreign key, and runs with one key', async () => {
  const { page } = app
  await write('select c.name from orders o\njoin cust')
  // The table gets the alias c, which the select list already uses before any table has it.
  await suggestion('ON c.id = o.customer_id').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.type(' where o.tot')
  await suggestion('total').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.type(' > 10')
  await page.keyboard.press('Control+Enter')
  // The head of the grid may be a row as well, so the last one is read.
  await expect.poll(() => rows().last().textContent()).toContain('Ilse')
})

test('what is typed before the editor has loaded stays, runs, and goes on at the caret', async () => {
  // The editor is loaded in the shared window already, so its loading can be held back only in a
  // new one.
  const early = await startApplication()
  onTestFinished(() => early.quit())
  const { page } = early
  // Does nothing until the request for the editor has come in and the route has put its own
  // resolve here. The route is set before the window connects, so that the request can't slip
  // past.
  let release = () => {}
  await page.route('**/monaco-sql-editor-*.js', async (route) => {
    await new Promise<void>((resolve) => (release = resolve))
    await route.continue()
  })
  await connectInWindow(page, database)
  const field = page.getByRole('textbox', { name: 'SQL editor' })
  // Keys go to the focused element, so typing before this would be lost.
  await expect.poll(() => field.evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.type('select 12;\nselect 3')
  await page.keyboard.press('Control+Enter') // the statement at the caret
  await expect.poll(() => page.getByRole('gridcell').last().textContent()).toBe('3')
  // The caret goes from behind the 3 to the same column one line up, which is after "select 1".
  // The 34 typed once the editor is there must land at that place and give 1342.
  await field.press('ArrowUp') // between 1 and 2
  release()
  // From here on the keys reach the loaded editor and no longer the plain field.
  await page.locator('.monaco-editor').waitFor()
  await page.keyboard.type('34')
  await page.keyboard.press('Control+Enter')
  await expect.poll(() => page.getByRole('gridcell').last().textContent()).toBe('1342')
})

test('a script with Windows line ends keeps them, typed into before the editor has loaded', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-script-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const script = join(folder, 'windows.sql')
  writeFileSync(script, 'select 1;\r\nselect 2;\r\n')
  // The script is handed over on the command line, so its text comes from the file and not from
  // typing.
  const early = await startApplication(undefined, {}, 'workbench', [script])
  onTestFinished(() => early.quit())
  const { page } = early
  let release = () => {}
  await page.route('**/monaco-sql-editor-*.js', async (route) => {
    await new Promise<void>((resolve) => (release = resolve))
    await route.continue()
  })
  await connectInWindow(page, database)
  const field = page.getByRole('textbox', { name: 'SQL editor' })
  // A text area gives its value with plain line feeds, whatever was put in. The Windows line ends
  // can therefore be checked only in the saved file.
  await expect.poll(() => field.inputValue()).toContain('select 2')
  await field.press('Control+End')
  // The 3 goes into the plain field and the 4 into the loaded editor. Both have to end up on the
  // last line, behind the line end of the second statement.
  await page.keyboard.type('select 3')
  release()
  await page.locator('.monaco-editor').waitFor()
  await page.keyboard.type('4')
  await page.keyboard.press('Control+s')
  await expect.poll(() => readFileSync(script, 'utf8')).toBe('select 1;\r\nselect 2;\r\nselect 34')
})

test('screen readers read the text, and a busy machine still selects all of it', async () => {
  const { page } = app
  await write('select 1 as readable')
  // The browser's accessibility tree is what a screen reader is given, which can differ from the
  // elements on the page.
  const tree = await page.context().newCDPSession(page)
  const readText = async () => {
    const { nodes } = await tree.send('Accessibility.getFullAXTree')
    const fields = nodes.filter(({ role }) => role?.value === 'textbox')
    return fields.find(({ name }) => name?.value === 'SQL editor')?.value?.value
  }
  await expect.poll(readText).toBe('select 1 as readable')

  await page.keyboard.press('Control+a')
  // Comes in as one input and not as single keys, so nothing is indented or completed. The 200
  // lines are more than an extract of the text would need to hold.
  await page.keyboard.insertText("select 'a line'\n".repeat(200))
  // The page hears of a selection in the extract for screen readers only after a while.
  await page.evaluate(() => {
    // The first call puts the original back, so only one selection is slowed. It selects, then
    // keeps the page busy for 150 ms, and the selectionchange event can arrive only after that.
    const select = Selection.prototype.setBaseAndExtent
    Selection.prototype.setBaseAndExtent = function (...range) {
      Selection.prototype.setBaseAndExtent = select
      document.addEventListener('selectionchange', () => (document.title = 'heard'), { once: true })
      select.apply(this, range)
      for (const end = performance.now() + 150; performance.now() < end;);
    }
  })
  await page.keyboard.press('Control+a')
  // Typing waits until the late event has been handled. If that event had cut the selection down
  // to the extract, the x would leave other lines standing.
  await page.waitForFunction(() => document.title === 'heard')
  await page.keyboard.type('x')
  await expect.poll(shownText).toBe('x')
})

test('held keys go on typing, and run a statement once', async () => {
  const { keyboard } = app.page
  const hold = async (key: string) => {
    for (let time = 0; time < 5; time++) await keyboard.down(key) // a repeated `down` counts as a held key
    await keyboard.up(key)
  }
  // The statement ends in an open comment, so the letters of the held key don't change what it
  // does.
  await write('insert into orders values (8, 1, 1) -- ')
  await hold('x')
  await keyboard.down('Control')
  // Control stays down while Enter repeats five times. The table has no key that would refuse a
  // second row 8, so each further run would show in the count below.
  await hold('Enter')
  await keyboard.up('Control')
  await app.page.getByText('1 row affected').waitFor()
  // Five letters from five presses, and no line break from the held Enter.
  expect(await shownText()).toMatch(/-- xxxxx$/)
  // The 100 makes the expected answer 101, which a stray 1 elsewhere in the row can't pass for.
  await write('select 100 + count(*) from orders where id = 8')
  await keyboard.press('Control+Enter')
  await expect.poll(() => rows().last().textContent()).toContain('101')
})

test('a new line is a new line for who types without looking at the suggestions', async () => {
  const { page } = app
  // Beside each line, what the list outlines at its end.
  const lines = Object.entries({
    'select no': 'now',
    ', count(*) as n': undefined,
    'from customers cus': undefined,
    'join orders': undefined,
    'on total not in': 'initcap',
    '(1) order by n;': undefined,
    'insert into cust': 'customers', // meant is a temporary table, say
    '(name) select 1;': undefined,
  })
  await write('')
  for (const [line, outlined] of lines) {
    await page.keyboard.type(line)
    // Where a suggestion is expected, Enter waits until it is outlined. Otherwise it could come
    // before the list and would prove nothing.
    if (outlined) await suggestion(outlined).waitFor()
    await page.keyboard.press('Enter')
  }
  // Tab always takes the suggestion. Enter does so only after an arrow key has chosen it.
  await page.keyboard.type('select coale')
  await suggestion('coalesce').waitFor()
  await page.keyboard.press('Tab')
  await page.keyboard.type('row_')
  await suggestion('row_number').waitFor()
  // Down and up end on row_number again, but now an arrow key has chosen it, so Enter takes it.
  for (const key of ['ArrowDown', 'ArrowUp', 'Enter']) await page.keyboard.press(key)
  const written = [...lines.map(([line]) => line), 'select coalesce(row_number())'].join('\n')
  await expect.poll(shownText).toBe(written)
  // The same in a list of one line.
  await page.keyboard.press('End')
  await page.keyboard.type(' over (), generate_serie')
  await suggestion('generate_series').waitFor()
  expect(await page.locator('.suggest-widget .monaco-list-row').count()).toBe(1)
  // With one line the arrow has nowhere to go, yet it still counts as a choice.
  for (const key of ['ArrowDown', 'Enter']) await page.keyboard.press(key)
  await expect.poll(shownText).toBe(`${written} over (), generate_series()`)
})

test('an arrow key leaves the line after a finished word', async () => {
  const { keyboard } = app.page
  const ends = [
    ...['select * from orders', 'select id, total', 'select 1 limit', 'select now() desc'],
    'select total::INTEGER',
  ]
  for (const end of ends) {
    // Two empty lines, with the caret brought back to the first. If a list were open after the
    // word, the arrow down would move in it and "-- x" would end up on the first line.
    await write('\n')
    await keyboard.press('ArrowUp')
    await keyboard.type(end)
    await app.page.waitForTimeout(500) // the list would be open by now
    await keyboard.press('ArrowDown')
    await keyboard.type('-- x')
    await expect.poll(shownText).toBe(`${end}\n-- x`)
  }
})

// The typed word already matches the table but for its case, so a list that closes on a full match
// would never offer the right spelling.
test('a finished name is still corrected, since some engines find it in its own letters only', async () => {
  await write('')
  await app.page.keyboard.type('select * from ORDERS')
  await suggestion('orders').waitFor()
  await app.page.keyboard.press('Tab')
  await expect.poll(shownText).toBe('select * from orders')
})

test('a bracket that is closed by hand on a later line is not there twice', async () => {
  // The typed text has no indentation, while the expected lines do. Each closing bracket typed by
  // hand has to take the place of the one that the editor added.
  await write('create table t (\nid int default abs(\n1\n),\nnote text\n);')
  const lines = ['create table t (', '  id int default abs(', '    1', '  ),', '  note text', ');']
  await expect.poll(shownText).toBe(lines.join('\n'))
  // A busy page leaves the editor no idle moments, in which it looks for brackets.
  const busy = await app.page.evaluate(() =>
    window.setInterval(() => {
      const start = performance.now()
      while (performance.now() - start < 60);
    }, 62),
  )
  await write('create table t (\nid int default abs(\n1')
  // No closing bracket was typed this time, so the last two lines are the editor's own.
  await expect.poll(shownText).toBe([...lines.slice(0, 3), '  )', ')'].join('\n'))
  // The window is shared, so the load would slow every test after this one.
  await app.page.evaluate((timer) => clearInterval(timer), busy)

  // An open bracket of another statement changes nothing.
  for (const typed of ['f(g(\n1\n))', 'f(\n(1\n))', 'f[(\n1)\n]', "f(g(\n'a\nb',\n(1)))"]) {
    await write('')
    // Pasted, so that its bracket stays open. Typed, it would be given a closing one.
    await paste(app.page, 'select (1;\n')
    await app.page.keyboard.type(`select ${typed} from t;`)
    // Takes the indentation off, as only the brackets matter here.
    const unindented = async () => (await shownText()).replace(/\n +/g, '\n')
    await expect.poll(unindented).toBe(`select (1;\nselect ${typed} from t;`)
  }

  // A bracket in a comment doesn't count. This one closes nothing, so the editor still adds its
  // own below, and the one in the next statement opens nothing, so none is added.
  await write('create table t (\nid int -- a)')
  await expect.poll(shownText).toBe('create table t (\n  id int -- a)\n)')
  await write('select id -- the key (\nfrom orders')
  await expect.poll(shownText).toBe('select id -- the key (\nfrom orders')
})

test('Tab goes through a snippet, also after a name that was typed in full', async () => {
  const { keyboard } = app.page
  await write('ins')
  await suggestion('ins').waitFor()
  // Puts in the whole INSERT with its fields. The next Tab, after the table's name, has to go on
  // to the columns and not take a suggestion. The last field keeps its "values".
  await keyboard.press('Tab')
  await keyboard.type('orders')
  await app.page.waitForTimeout(500) // a list for the finished name would be open by now
  await keyboard.press('Tab')
  await keyboard.type('id')
  await expect.poll(shownText).toBe('INSERT INTO orders (id)\nVALUES (values);')
})

test('an error is marked where it lies, with its statement and the hint of the server', async () => {
  const { page } = app
  await write('select 1;\nselect o.totl from orders o;')
  await page.keyboard.press('Control+Shift+Enter')
  const outcome = page.getByRole('region', { name: 'Outcome' })
  await outcome.getByText('statement 2 of 2').waitFor()
  // The message names the missing column, and the hint of the server after it names the one that
  // was probably meant.
  await expect.poll(() => outcome.textContent()).toMatch(/column o\.totl does not exist.*o\.total/)

  const mark = await page.locator('.squiggly-error').boundingBox()
  // The last "select" drawn is the one on the second line. It gives the height of that line and,
  // divided by its six letters, the width of one letter.
  const letter = await page
    .locator('.view-line span span', { hasText: 'select' })
    .last()
    .boundingBox()
  // A precision of -1 allows a difference of less than 5 pixels.
  expect(mark!.y).toBeCloseTo(letter!.y, -1) // on the second line
  const letterWidth = letter!.width / 'select'.length
  // A mark of 43 pixels with letters of 7.2 comes to 5.97, which rounds to the six letters of
  // o.totl.
  expect(Math.round(mark!.width / letterWidth)).toBe('o.totl'.length)
})

test('a failed transaction does not hide what was saved before it', async () => {
  const { page } = app
  // The INSERT stands before BEGIN and is saved by itself. The division by zero then fails the
  // transaction, which holds nothing else.
  await write('INSERT INTO orders VALUES (9, 1, 5);\nBEGIN;\nSELECT 1 / 0')
  await page.keyboard.press('Control+Shift+Enter')
  const outcome = page.getByRole('region', { name: 'Outcome' })
  await outcome.getByText('only what was changed in it is undone').waitFor()
  // Postgres allows a SELECT without columns, which still returns one empty row for each match. It
  // doesn't go through the window's connection, so it sees only what has been committed.
  const saved = 'SELECT FROM orders WHERE id = 9'
  expect(await runOnPostgres('postgres18', database, saved)).toHaveLength(1)
  // A failed transaction refuses every statement until it is rolled back, so the ROLLBACK has to
  // come first. The DELETE restores the table for the tests that follow.
  await write('ROLLBACK; DELETE FROM orders WHERE id = 9')
  await page.keyboard.press('Control+Shift+Enter')
  await outcome.waitFor({ state: 'detached' })
})

test('safe mode shows each dangerous statement of a script', async () => {
  const { page } = app
  await write('SELECT 1;\nDELETE FROM orders WHERE id = 0;\nDROP TABLE orders')
  await page.keyboard.press('Control+Shift+Enter')
  const question = page.getByRole('dialog', { name: 'Run these statements?' })
  // The SELECT is counted in the 3 but not in the 2. The DELETE is listed although it has a WHERE.
  await question.getByText('2 of 3 statements:').waitFor()
  const shown = await question.getByLabel('What would run').textContent()
  expect(shown).toBe('DELETE FROM orders WHERE id = 0;\nDROP TABLE orders')
  // Nothing runs, and the tables stay for the tests below.
  await page.keyboard.press('Escape')
  await question.waitFor({ state: 'detached' })
})

test('the statement that runs is the one at the caret, after the text was laid out anew too', async () => {
  const { page } = app
  const gate = page.getByRole('dialog', { name: 'Run this statement?' })
  await write('')
  await paste(
    page,
    'update orders set total = 1; -- just the first\n' +
      'delete from orders where id > 1 and total > 0 and total < 9;\nselect name from customers;',
  )
  await page.keyboard.press('Control+Home')
  // The caret is now behind the semicolon, in the comment, and still the first statement is meant.
  // The pattern is anchored at both ends, so neither the comment nor the DELETE may be in the
  // question.
  await page.keyboard.press('End')
  await page.keyboard.press('Control+Enter')
  await gate.getByText(/^update orders set total = 1$/).waitFor()
  await page.keyboard.press('Escape')
  await gate.waitFor({ state: 'detached' })

  // Puts the caret at the start of the third statement. The new layout then moves that statement
  // to another place in the text.
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Home')
  await page.keyboard.press('Control+i')
  await expect.poll(shownText).toMatch(/total = 1; -- just the first/)
  await page.keyboard.press('Control+Enter')
  // A position from before the new layout would hit the UPDATE or the DELETE and bring up a
  // question. The name in the grid shows that the SELECT ran.
  await expect.poll(() => rows().last().textContent()).toContain('Ilse')
})

test('variables are asked for, and a running statement is stopped', async () => {
  const { page } = app
  await write('select pg_sleep(:seconds)')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('alert').getByText('Fill in :seconds first').waitFor()
  // The focus moves from the editor to the field by itself, and the value is typed only after
  // that.
  await page.waitForFunction(() => document.activeElement?.localName === 'input')
  await page.keyboard.type('60')
  await page.keyboard.press('Enter')
  await page.getByText('Running query…').waitFor()
  // The server is asked, so the cancel below is sure to meet a statement that really runs.
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  await page.keyboard.press('Control+.') // the focus is back in the editor
  await page.getByRole('heading', { name: 'Query cancelled' }).waitFor()
  // A cancel is no mistake in the text, so no line may be marked for it.
  expect(await page.locator('.ketrel-error-lines').count()).toBe(0)

  // The open bar leaves the keys to the editor while another variable is typed.
  await write('select 1')
  // The bar of the previous text goes away once the text has no variable left.
  await page.getByRole('form', { name: 'Variables' }).waitFor({ state: 'detached' })
  await page.keyboard.type(' + :more')
  await page.getByLabel(':more', { exact: true }).waitFor()
  // Would land in the field for :more if the bar took the focus when it opened.
  await page.keyboard.type(' + 1')
  await expect.poll(shownText).toMatch(/:more.\+.1$/)
})

test('a table says which statement it waits for, and can be cancelled alone', async () => {
  const { page } = app
  await write('select pg_sleep(60)')
  await page.keyboard.press('Control+Enter')
  // The window's connection must be taken before the table is opened, or there would be nothing to
  // wait for.
  await expect.poll(() => countSleepers('postgres18', database)).toBe(1)
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('orders')
  await page.keyboard.press('Enter')
  await page.getByText('query-1.sql uses this connection.').waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('heading', { name: 'Query cancelled' }).waitFor()
  // Cancel took back only the table's request. The statement in front of it still sleeps.
  expect(await countSleepers('postgres18', database)).toBe(1)
  // Closes the tab of the table and returns to the editor, from where the sleeping statement is
  // stopped. Unless it ends, the next test would wait for the connection.
  await page.keyboard.press('Control+w')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+.')
  await expect.poll(() => countSleepers('postgres18', database)).toBe(0)
})

test('a script that was stopped for its variables runs whole once they are given', async () => {
  const { page } = app
  const bar = page.getByRole('form', { name: 'Variables' })
  // Every ordinary JavaScript object inherits a property called constructor, so a plain lookup by
  // name would find a value that nobody gave.
  await write('select :constructor; select 2')
  await page.keyboard.press('Control+Shift+Enter')
  await bar.getByRole('button', { name: 'Run all' }).waitFor()
  // Dismissing the bar must not leave anything behind that keeps the second attempt from asking
  // again.
  await page.keyboard.press('Escape')
  await bar.waitFor({ state: 'detached' })
  await page.keyboard.press('Control+Shift+Enter')
  await page.keyboard.type('Lotus')
  await page.keyboard.press('Enter')
  // The second result shows that the whole script ran, not just the statement with the variable.
  await page.getByRole('tab', { name: /^Result 2/ }).waitFor()
  await page.getByRole('tab', { name: /^Result 1/ }).click()
  await expect.poll(() => rows().last().textContent()).toContain('Lotus')
  // Hands the focus back to the editor for the next test.
  await page.locator('.monaco-editor .view-lines').click()
})

test('each tab keeps its text, its undo steps and its marks', async () => {
  const { page } = app
  // Limited to the list of open tabs, since the results have tabs of their own.
  const tabs = page.getByRole('tablist', { name: 'Open tabs' }).getByRole('tab')
  await write('select 1')
  await page.keyboard.press('Control+t')
  await page.keyboard.type('select 2')
  await tabs.first().click()
  // One undo takes back these two digits and no more. It must reach neither the older text of this
  // tab nor what was typed in the other.
  await page.keyboard.type('23')
  await page.keyboard.press('Control+z')
  await expect.poll(shownText).toMatch(/^select.1$/)
  await page.keyboard.press('Control+2')
  await expect.poll(shownText).toMatch(/^select.2$/)
  await expect.poll(() => tabs.locator('[title=Unsaved]').count()).toBe(2)
})

test('a finger that taps again and again answers a question once it could be read', async () => {
  const { page } = app
  const question = page.getByRole('dialog', { name: 'Run this statement?' })
  // The table doesn't exist, so the run that is finally allowed drops nothing.
  const ask = async () => {
    await write('drop table nowhere;')
    await page.keyboard.press('Control+Enter')
    await question.waitFor()
  }
  await ask()
  // The place of the button is taken from a first showing. The taps then hit that spot whether or
  // not the question is open.
  const { x, y } = (await question.getByRole('button', { name: 'Run' }).boundingBox())!
  await page.keyboard.press('Escape')
  const finger = await page.context().newCDPSession(page)
  const tap = async () => {
    // Nine pixels in from the corner, so that the tap falls inside the button.
    const touchPoints = [{ x: x + 9, y: y + 9 }]
    await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints })
    await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
  }
  await finger.send('Emulation.setTouchEmulationEnabled', { enabled: true })
  // This tap comes before the question is there, and the next ones follow after it has opened
  // under the finger.
  await tap()
  await ask()
  const isAsked = async () => {
    await tap()
    return question.isVisible()
  }
  // Taps again at every poll, 700 ms apart, until the question is gone. A tap that is ignored just
  // leads to the next one.
  await expect.poll(isAsked, { interval: 700 }).toBe(false)
  // Later tests use the same page with mouse and keys.
  await finger.send('Emulation.setTouchEmulationEnabled', { enabled: false })
  await page.locator('.monaco-editor .view-lines').click() // the last tap went to what lies below
})

test('a migration is checked and repaired before it runs', async () => {
  const { page } = app
  await write('create index on orders (total);')
  // The editor warns about the statement by itself, before the check is called.
  await page.locator('.squiggly-warning').waitFor()
  await page.keyboard.press('Control+k')
  await page.keyboard.type('check migration')
  await page.keyboard.press('Enter')
  const dialog = page.getByRole('dialog', { name: 'Check migration' })
  await dialog.waitFor()
  // Goes into the text in the dialog, in front of the statement. It must still be there after the
  // repair and in the editor at the end.
  await page.keyboard.type('/* 1 */')
  await dialog.getByText('Writes wait while an index is built.').waitFor()
  await dialog.getByRole('button', { name: 'Add CONCURRENTLY' }).click()
  await dialog.getByText('Other schema changes wait').waitFor()
  // Brings the repaired text back into the editor. Nothing has run so far.
  await dialog.getByRole('button', { name: /^Update/ }).click()
  await expect.poll(shownText).toMatch(/^\/\*.1.\*\/create.index.CONCURRENTLY.on.orders/)
})

test('the last words typed into a long script are there after a restart', async () => {
  await write('')
  await paste(app.page, 'select 1; -- one of many\n'.repeat(5_000))
  // The application quits right after the last key, with no pause in which the text might have
  // been stored on its own.
  await app.page.keyboard.type('-- last words')
  await app.quit()
  app = await startApplication(app.dataFolder)
  // The editor draws only the lines in view, so the end of the 5,000 has to be brought there
  // before it can be read.
  await app.page.getByRole('textbox', { name: 'SQL editor' }).press('Control+End')
  await expect.poll(shownText).toMatch(/-- last words$/)
})
