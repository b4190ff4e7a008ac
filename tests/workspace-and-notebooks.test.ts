// What a team shares through a folder: its connections, queries and snippets, and notebooks that stay.

import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { shellScreen } from './support/shell-screen'

/**
 * The folder to open is shop-team. What is shared stands in .ketrel inside it, and the whole of
 * home is removed at the end.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-team-'))
const shared = join(home, 'shop-team', '.ketrel')
/**
 * The last test puts a second application here after its restart. The helpers below read the
 * variable at each call, so they follow.
 */
let app: RunningApplication

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE visits AS SELECT i AS day, i * 2 AS visitors FROM generate_series(1, 120) i;
     CREATE TABLE notes AS SELECT generate_series(1, 20) AS id`,
  )
  // The helper that writes files makes no folders, so those for the queries must exist first.
  mkdirSync(join(shared, 'queries', 'reports'), { recursive: true })
  const { host, port } = servers.postgres18
  // Has no password: that is what each person types for themselves.
  const shop = { id: 'shop', name: 'Shop', host, port, database, user: 'postgres', tag: 'staging' }
  const bootstrapSql = 'SET search_path = old;\nSELECT load_archive()'
  // Names under .invalid never resolve, so this connection gets as far as the look-up of its host
  // and fails there. Its SQL makes the application ask before it connects.
  const gone = { ...shop, id: 'gone', name: 'Archive', host: 'archive.invalid', bootstrapSql }
  write('connections.json', JSON.stringify({ version: 1, connections: [shop, gone] }))
  write('queries/reports/visits.sql', '-- ketrel:query\n-- name: Visits\n\nselect 1 as first')
  const snippet = { name: 'Best days', prefix: 'best', body: 'select max(visitors) from visits' }
  write('snippets.json', JSON.stringify({ version: 1, snippets: [snippet] }))
  app = await startApplication()
  // The setting is kept in the data folder, which the last test starts with again and where it
  // connects by hand.
  await app.page.evaluate(() => ketrel.settings.set({ autoConnectOnLaunch: false }))
  await app.page
    .getByRole('button', { name: /^Close|^Cancel/ })
    .first()
    .click()
})
afterAll(async () => {
  // If the setup failed before the start, there is no application to quit, but the folder must
  // still go.
  await app?.quit()
  rmSync(home, { recursive: true, force: true })
})

/**
 * The setup above may use these helpers although they stand below it, because hooks run after the
 * whole module has been evaluated.
 */
const write = (path: string, text: string) => writeFileSync(join(shared, path), text)
const read = (path: string) => readFileSync(join(shared, path), 'utf8')
/**
 * Playwright heeds “exact” for strings alone; a regular expression is matched as it stands.
 */
const button = (name: string | RegExp) => app.page.getByRole('button', { name, exact: true })
const item = (name: string) => app.page.getByRole('treeitem', { name, exact: true })
const editor = () => app.page.locator('.monaco-editor .view-lines')
/**
 * Monaco draws each line as an element and may draw spaces as no-break ones. Any run of white
 * space becomes one plain space, so that texts compare.
 */
const editorText = async () => (await editor().innerText()).replace(/\s+/g, ' ')

/** Closes the form for a new connection, which is open at the start if none is saved. */
async function leaveForm() {
  await app.page
    .getByRole('button', { name: /^Close|^Cancel/ })
    .first()
    .click()
}

async function connectToShop() {
  // The capital letter matters: the pattern is case-sensitive and so does not fit the folder
  // shop-team.
  await app.page.getByRole('button', { name: /^Shop/ }).click()
}

test('a folder brings its connections, and each person their own password', async () => {
  const { page } = app
  await button('Open workspace folder…').click()
  const screen = await shellScreen(page)
  await screen.shows('button Choose folder')
  await page.keyboard.type(join(home, 'shop-team'))
  await screen.press('Enter')
  await screen.click('button Choose folder')
  const archive = page.getByRole('button', { name: /^Archive/ })
  await archive.waitFor() // until the folder is read, the keys belong to the dialog
  await page.keyboard.press('Control+Shift+m') // others may be looking
  await archive.click()
  await screen.click('button Run and connect') // once it has shown the SQL
  await page.getByRole('textbox', { name: 'Password' }).fill('any')
  await page.keyboard.press('Enter')
  await page.getByText('There is no address for the name “•••”.').waitFor()
  // Looks through the whole markup, attributes included, not just the text that can be seen.
  expect(await page.content()).not.toContain('archive.invalid')
  // The same keys turn the hiding off again, for the names that are looked for from here on.
  await page.keyboard.press('Control+Shift+m')

  await connectToShop()
  // A rejected password must leave the field open, so that the right one can be typed without
  // choosing the connection again.
  await page.getByRole('textbox', { name: 'Password' }).fill('wrong')
  await page.keyboard.press('Enter')
  await page.getByText('The password was rejected. Type it again.').waitFor()
  await page.getByRole('textbox', { name: 'Password' }).fill(servers.postgres18.password)
  await page.keyboard.press('Enter')
  await item('Visits').waitFor()
  await page.getByRole('treeitem', { name: /^Shop .*Staging$/ }).waitFor()
  await expect.poll(() => page.getByRole('banner').innerText()).toContain('Staging')
  expect(read('connections.json')).not.toContain(servers.postgres18.password)
})

test('a query goes back to its file, unless a teammate changed it', async () => {
  const { page } = app
  await item('Visits').click()
  // The file begins with comment lines for its kind and name. The editor shows the SQL without
  // them.
  await expect.poll(editorText).toBe('select 1 as first')
  const replace = async (sql: string) => {
    await editor().click()
    await page.keyboard.press('Control+a')
    await page.keyboard.type(sql)
  }
  await replace('select 2 as second')
  await page.keyboard.press('Control+s')
  await expect.poll(() => read('queries/reports/visits.sql')).toContain('select 2 as second')
  // Plays the teammate. The dot stops at the end of the line, so the head of the file stays, and
  // the whole new text is returned to compare with later.
  const change = (sql: string) => {
    const text = read('queries/reports/visits.sql').replace(/select.*/, sql)
    write('queries/reports/visits.sql', text)
    return text
  }
  change('select 3 as third') // a tab without changes of its own follows
  await expect.poll(editorText).toBe('select 3 as third')

  // Now both sides have changed: the tab has text that is not saved, and the file has another.
  // Saving has to ask.
  await replace('select 4 as mine')
  const theirs = change('select 5')
  await page.keyboard.press('Control+s')
  const question = page.getByRole('dialog', { name: 'File changed on disk' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  // Cancel leaves the teammate's file as it was to the last character, and the next Ctrl+S must
  // ask again.
  expect(read('queries/reports/visits.sql')).toBe(theirs)
  await page.keyboard.press('Control+s')
  await question.getByRole('button', { name: 'Overwrite' }).click()
  await expect.poll(() => read('queries/reports/visits.sql')).toContain('select 4 as mine')
})

test("a typed value stays when a teammate's change arrives, and no other row is deleted", async () => {
  const { page } = app
  // The two versions differ in the note alone, which shows when the new one has reached the
  // editor. Both carry the value 1 for who.
  const file = (note: string) =>
    write(
      'queries/forget.sql',
      `-- ketrel:query\n-- name: Forget\n-- var who: {"mode":"number","value":"1"}\n\n` +
        `delete from notes where id = :who -- ${note}`,
    )
  file('first')
  await item('Forget').click()
  await expect.poll(editorText).toContain('first')
  await editor().click()
  await page.keyboard.press('Control+Enter')
  await page.getByLabel(':who', { exact: true }).fill('17')
  await page.keyboard.press('Enter')
  // Gives the ids from 1 to 20 that are no longer in notes, one array for each row, so [[17]]
  // means that 17 alone was deleted.
  const missing = () =>
    page.evaluate(async () => {
      const sql = 'select n from generate_series(1, 20) n where n not in (select id from notes)'
      return (await ketrel.query.run(sql)).rows
    })
  await expect.poll(missing).toEqual([[17]])
  // The file brings the value 1 once more. If it replaced the typed 17, the next run would delete
  // row 1 and report one row; with 17 kept there is nothing left to delete.
  file('second')
  await expect.poll(editorText).toContain('second')
  await editor().click()
  await page.keyboard.press('Control+Enter')
  await page.getByText('0 rows affected').waitFor()
  expect(await missing()).toEqual([[17]])
})

test('new queries are shared, and shared snippets are at hand', async () => {
  const { page } = app
  await page
    .getByRole('button', { name: /^New SQL query/ })
    .last()
    .click()
  await item('Best days').click()
  await expect.poll(editorText).toBe('select max(visitors) from visits')
  await button('Save current query to workspace').click()
  await page.getByLabel('Name', { exact: true }).fill('Best day')
  await page.getByLabel('Folder').fill('reports/daily')
  await page.keyboard.press('Enter')
  await item('Best day').waitFor()
  // The file name is made from the title, in a folder that did not exist before, and the file
  // names its connection by id.
  expect(read('queries/reports/daily/best-day.sql')).toContain('-- connection: shop')

  await item('Best day').hover()
  await button('Delete Best day').dblclick() // the first click asks, and the second must not confirm
  // The button has this name only while it asks, so finding it shows that the double click deleted
  // nothing.
  await button('Delete file?').click()
  await item('Best day').waitFor({ state: 'detached' })
})

test('a notebook runs, is shared, and is still there after a restart', async () => {
  const { page } = app
  await page.keyboard.press('Control+Shift+N')
  const notebook = page.getByRole('dialog', { name: 'Notebook' })
  await notebook.getByRole('button', { name: 'Markdown' }).click()
  await page.keyboard.type('# Visits of the <b>year</b>')
  await notebook.getByRole('button', { name: 'Preview' }).click()
  // The tags must stand in the heading as text. Taken as markup they would vanish from its name,
  // which would be “Visits of the year”.
  await notebook.getByRole('heading', { name: 'Visits of the <b>year</b>' }).waitFor()
  await notebook.getByRole('button', { name: 'SQL' }).last().click()
  await page.keyboard.type('select * from visits order by day')
  await page.keyboard.press('Control+Enter')
  await notebook.getByText('Showing first 50 of 120 rows.').waitFor()
  const cell = (number: number) => notebook.getByRole('region', { name: `Cell ${number}` })
  // Puts an empty cell below the first, so the query moves from 2 to 3. The double click takes the
  // empty one away; a second removal would hit the query, which has moved up to 2.
  await cell(1).getByRole('button', { name: 'SQL' }).click()
  await cell(2).getByRole('button', { name: 'Remove cell' }).dblclick() // removes one
  await notebook.getByRole('button', { name: 'Workspace' }).click()
  await notebook.getByText('in the workspace').waitFor()
  // The application chooses the name of the file, so it is read from the folder. The same name is
  // expected again after the restart.
  const [file] = readdirSync(join(shared, 'notebooks'))
  // Arrays must agree in length here, so there are exactly two cells, the text and the query.
  expect(JSON.parse(read(`notebooks/${file}`))).toMatchObject({
    cells: [{ kind: 'md' }, { content: 'select * from visits order by day' }],
  })

  await app.quit()
  // The same data folder makes this a restart and not a first start. The page taken at the top
  // belongs to the application that has quit, hence app.page from here on.
  app = await startApplication(app.dataFolder)
  await leaveForm()
  await app.page.getByRole('button', { name: /^shop-team/ }).click()
  await connectToShop()
  await item('Visits').waitFor()
  await app.page.keyboard.press('Control+Shift+N')
  await app.page.getByRole('heading', { name: 'Visits of the <b>year</b>' }).waitFor()
  const query = app.page.getByLabel('Cell 2 (SQL)')
  await expect.poll(() => query.inputValue()).toMatch(/order by day$/)

  // Notebook and query still belong to their files.
  await query.fill('select 2025 as year')
  await app.page.getByRole('button', { name: 'Workspace', exact: true }).click()
  await expect.poll(() => read(`notebooks/${file}`)).toContain('select 2025 as year')
  // Saving again must write over the same file and not add a second one beside it.
  expect(readdirSync(join(shared, 'notebooks'))).toEqual([file])
  await app.page.keyboard.press('Escape')
  await app.page.getByRole('tab', { name: 'Visits' }).click()
  await editor().click()
  await app.page.keyboard.press('Control+End')
  await app.page.keyboard.type(' -- and yours')
  await app.page.keyboard.press('Control+s')
  // The words “as mine” come from the second test, which overwrote the file with them.
  await expect.poll(() => read('queries/reports/visits.sql')).toContain('as mine -- and yours')
})
