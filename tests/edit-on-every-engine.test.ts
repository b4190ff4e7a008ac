// One table changed in the window on each engine that edits rows: values that are hard to keep, another client
// in the same row, and a commit whose answer never comes.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import mysql from 'mysql2/promise'
import pg from 'pg'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { atEnd } from './support/at-end'
import { commitInWindow, nothingStaged } from './support/commit-in-window'
import { startCommitRelay } from './support/commit-relay'
import { createMariaDbDatabase, runOnMariaDb } from './support/mariadb'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { shellScreen } from './support/shell-screen'

/**
 * What differs between the engines: the column types for the same table, a literal for two bytes,
 * and how a database is made and reached.
 */
interface Engine {
  readonly types: { id: string; doc: string; bytes: string; at: string }
  readonly bytes: string // 00 ff
  /**
   * Makes an empty database and the means to reach it. The form in the window is not touched until
   * connect().
   */
  open(page: Page): Promise<OpenEngine>
}

interface OpenEngine {
  /** Another client's statement. */
  elsewhere(sql: string): Promise<unknown[][]>
  /**
   * Fills in the form. The button that connects is left to the caller.
   */
  connect(): Promise<void>
  /** Changes all rows as another client, without a commit. Returns the function that ends this. */
  lockRows(): Promise<() => Promise<unknown>>
  /**
   * Missing for SQLite, which has no connection that could break.
   */
  loseNextCommit?(): void
}

/**
 * The window is started with this folder as its home, so that its file chooser lists the shop.db
 * that is created here.
 */
const home = mkdtempSync(join(tmpdir(), 'ketrel-home-'))
atEnd(() => rmSync(home, { recursive: true, force: true }))

/**
 * The window is given the address of the relay, with the user and password of the real server.
 * Other clients go to the server directly, so a lost answer concerns the window alone.
 */
async function byRelay(
  page: Page,
  label: RegExp,
  server: typeof servers.mariadb,
  database: string,
) {
  const { address, loseNextCommit, stop } = await startCommitRelay(server)
  atEnd(stop)
  return {
    loseNextCommit,
    async connect() {
      await page.getByRole('radio', { name: label }).click()
      await page.getByLabel('Host').fill(address.host)
      await page.getByLabel('Port').fill(String(address.port))
      await page.getByLabel('User').fill(server.user)
      await page.getByLabel('Database').fill(database)
      await page.getByLabel('Password').fill(server.password)
    },
  }
}

const engines: Record<string, Engine> = {
  PostgreSQL: {
    types: { id: 'serial', doc: 'json', bytes: 'bytea', at: 'timestamp' },
    bytes: `'\\x00ff'`,
    async open(page) {
      const database = await createPostgresDatabase('postgres18')
      return {
        ...(await byRelay(page, /^Postgre/, servers.postgres18, database)),
        // Setting each name to itself changes no value but locks the rows until the transaction
        // ends. Closing the connection without a commit undoes it.
        async lockRows() {
          const client = new pg.Client({ ...servers.postgres18, database })
          await client.connect()
          await client.query('BEGIN; UPDATE things SET name = name')
          return () => client.end()
        },
        // Rows come as objects here and as arrays from the other engines. Object.values keeps the
        // order of the selected columns.
        elsewhere: async (sql) =>
          (await runOnPostgres('postgres18', database, sql)).map(Object.values),
      }
    },
  },
  MariaDB: {
    types: { id: 'int AUTO_INCREMENT', doc: 'json', bytes: 'blob', at: 'datetime(6)' },
    bytes: `X'00ff'`,
    async open(page) {
      const database = await createMariaDbDatabase()
      return {
        ...(await byRelay(page, /^MySQL/, servers.mariadb, database)),
        // FOR UPDATE holds the rows like a change would, until the connection is closed.
        async lockRows() {
          const client = await mysql.createConnection({ ...servers.mariadb, database })
          await client.beginTransaction()
          await client.query('SELECT * FROM things FOR UPDATE')
          return () => client.end()
        },
        elsewhere: (sql) => runOnMariaDb(database, sql),
      }
    },
  },
  SQLite: {
    types: { id: 'INTEGER', doc: 'JSON', bytes: 'BLOB', at: 'TIMESTAMP' },
    bytes: `X'00ff'`,
    async open(page) {
      const file = new Database(join(home, 'shop.db'))
      atEnd(() => void file.close())
      return {
        async elsewhere(sql) {
          const statement = file.prepare(sql)
          // reader tells whether the statement returns rows. One that does not has to be run with
          // run(), and gives an empty list.
          return statement.reader ? (statement.raw().all() as unknown[][]) : (statement.run(), [])
        },
        // IMMEDIATE takes the write lock at once and not at the first change. The connection is
        // the one that elsewhere() uses, so ROLLBACK would also undo what that wrote in between.
        async lockRows() {
          file.exec('BEGIN IMMEDIATE')
          return async () => file.exec('ROLLBACK')
        },
        async connect() {
          const screen = await shellScreen(page)
          await page.getByRole('radio', { name: 'SQLite' }).click()
          await page.locator('#conn-file').press('Enter')
          // The name is typed once the chooser lists the file. The second wait is for the path to
          // arrive in the form, as the caller connects right after.
          await vi.waitFor(async () =>
            expect((await screen.read()).join()).toContain('option shop.db'),
          )
          await screen.press(...'shop', 'Enter')
          await vi.waitFor(async () =>
            expect(await page.locator('#conn-file').inputValue()).toMatch(/shop\.db$/),
          )
        },
      }
    },
  },
}

// The tests of one engine share a window and a table, and build on each other: the first leaves
// two rows, the second names them mine and theirs.
describe.each(Object.entries(engines))('%s', (name, { types, bytes, open }) => {
  const columns = ['id', 'name', 'body', 'doc', 'bytes', 'at']
  // One repeat is 12 bytes in UTF-8, so this is about 144,000. A text column of MariaDB ends at
  // 65,535, which is why the table has longtext there.
  const body = `${'long é😀 '.repeat(12_000)}\r\nend\n`
  // Two blanks in a row, an integer above 2^53, 1.10 and a blank at the end: parsing the document
  // and writing it again would lose them.
  const doc = '{"n":  9007199254740993, "f": 1.10, "s": "x"} '
  let app: RunningApplication
  let server: OpenEngine

  beforeAll(async () => {
    app = await startApplication(undefined, { HOME: home, XDG_CONFIG_HOME: join(home, '.config') })
    const { page } = app
    server = await open(page)
    await server.elsewhere(
      `CREATE TABLE things (id ${types.id} PRIMARY KEY, name text, body ${name === 'MariaDB' ? 'longtext' : 'text'},
         doc ${types.doc}, bytes ${types.bytes}, at ${types.at})`,
    )
    await server.elsewhere(
      `INSERT INTO things (name, body, doc, bytes, at)
       VALUES ('a', '${body}', '${doc}', ${bytes}, '2024-01-02 03:04:05.678901')`,
    )
    await server.connect()
    await page.getByRole('button', { name: 'Connect', exact: true }).click()
    await page.getByRole('treeitem', { name: 'things' }).click()
    await cell(1, 'id').waitFor()
    await page.getByRole('button', { name: 'Click to allow edits.' }).click()
  })
  afterAll(() => app.quit())

  const cell = (row: number, column: string) =>
    app.page.getByRole('row').nth(row).getByRole('gridcell').nth(columns.indexOf(column))
  const press = async (...keys: string[]) => {
    for (const key of keys) await app.page.keyboard.press(key)
  }
  const names = async () => (await server.elsewhere('SELECT name FROM things ORDER BY id')).flat()

  test('what is not typed over stays as it is, in the row and in its copy', async () => {
    const { page } = app
    await cell(1, 'body').click()
    await press('F2', '!', 'Tab', 'F2')
    // The editor must show the document to the last blank, not a tidied form of it.
    await expect.poll(() => page.locator('textarea:focus').inputValue()).toBe(doc)
    // The two Backspaces take the last blank and the brace. The brace is typed again after the new
    // key, which gives doc.slice(0, -2) with the addition.
    await press('Control+End', 'Backspace', 'Backspace', ...',"k":0}', 'Control+Enter')
    await cell(1, 'bytes').dblclick()
    await press('Control+End', ...'5c', 'Control+Enter')
    await cell(1, 'at').dblclick()
    // One digit turns 2024 into 3024, and the microseconds have to stay. The row is copied while
    // its changes are still staged, so the copy must take them along.
    await press('Home', 'Delete', '3', 'Enter', 'Control+d')
    await cell(2, 'id').waitFor()
    await commitInWindow(page)

    // Cast to text, the document and the moment are compared by their characters and not as what a
    // driver makes of them.
    const text = (column: string) =>
      `CAST(${column} AS ${name === 'MariaDB' ? 'char' : 'text'}) AS ${column}`
    const row = [
      `${body}!`,
      `${doc.slice(0, -2)},"k":0}`,
      Buffer.from('00ff5c', 'hex'),
      '3024-01-02 03:04:05.678901',
    ]
    expect(
      await server.elsewhere(`SELECT body, ${text('doc')}, bytes, ${text('at')} FROM things`),
    ).toEqual([row, row])
  })

  test('the second of two clients is asked, and its decision holds', async () => {
    await cell(1, 'name').click()
    await press(...'mine', 'Enter', ...'mine', 'Enter')
    // Both rows now differ from what the window read before it staged mine, so the commit has to
    // ask instead of writing.
    await server.elsewhere(`UPDATE things SET name = 'theirs'`)
    await press('Control+s')
    const review = app.page.getByRole('dialog', { name: /changed while you were editing/ })
    await review.getByRole('region', { name: 'id=1' }).getByText('Keep mine').click()
    await review.getByRole('region', { name: 'id=2' }).getByText('Take theirs').click()
    // The choices in the dialog write nothing yet. The commit after them does, and leaves the row
    // of Take theirs alone.
    expect(await names()).toEqual(['theirs', 'theirs'])
    await commitInWindow(app.page)
    expect(await names()).toEqual(['mine', 'theirs'])
  })

  test('what waits for the lock of another client is cancelled, and says what became of it', async () => {
    const { page } = app
    const before = await names()
    // Held until the end of the test, so that the commits and the change of the columns below can
    // end by being cancelled but not by succeeding.
    const release = await server.lockRows()
    await cell(1, 'name').click()
    await press(...'late', 'Enter', 'Control+s')
    await page.getByRole('button', { name: 'Cancel the commit' }).waitFor()
    await press('Control+.')
    await page.getByText('— nothing was saved.').waitFor()

    // Disconnecting with staged edits starts the same commit. Its question can be closed meanwhile.
    await press('Control+k')
    await page.keyboard.type('disconnect')
    await press('Enter')
    const question = page.getByRole('dialog', { name: 'Uncommitted edits' })
    await question.getByRole('button', { name: 'Commit', exact: true }).click()
    await question.getByText('Committing…').waitFor()
    await press('Escape')
    await question.waitFor({ state: 'detached' })
    // The question is closed but the edit is still staged, and must go before the next test.
    await page.getByRole('button', { name: 'Discard pending changes' }).click()
    await nothingStaged(page)

    // Adding a column waits for the same lock, and is cancelled by the same key.
    if (name !== 'PostgreSQL') {
      await page.getByText('Structure', { exact: true }).click()
      await page.getByLabel('Column name').fill('more')
      await press('Enter')
      await page.getByRole('button', { name: 'Applying…' }).waitFor()
      await press('Control+.')
      await page
        .getByRole('alert')
        .filter({ hasText: /Cancelled. Nothing was changed/ })
        .waitFor()
      await page.getByText('Data', { exact: true }).click()
      await cell(1, 'name').waitFor()
    }
    await release()
    expect(await names()).toEqual(before)
  })

  // SQLite stores a text as a text even in a BLOB column, so this case needs no special table.
  if (name === 'SQLite') {
    test('a text in a column for bytes is edited as a text', async () => {
      await server.elsewhere(`UPDATE things SET bytes = 'words'`)
      await cell(1, 'name').click()
      await press('Control+r')
      await app.page.getByText('words', { exact: true }).first().waitFor() // in the details
      // Three steps to the right lead from name over body and doc to bytes. Row 2 is not edited
      // and keeps words.
      await press('ArrowRight', 'ArrowRight', 'ArrowRight', 'F2', 'End', '!', 'Enter')
      await commitInWindow(app.page)
      const stored = await server.elsewhere('SELECT bytes FROM things ORDER BY id')
      expect(stored.flat()).toEqual(['words!', 'words'])
    })
    return // a file has no connection to lose
  }

  test('a commit without an answer says so, and adds no row twice', async () => {
    const { page } = app
    await cell(1, 'name').click()
    await press('Control+d')
    await cell(3, 'id').waitFor()
    // To be set before the commit, as it counts for the next one. The server saves the row, but
    // the window does not learn of it.
    server.loseNextCommit?.()
    await press('Control+s')
    await page
      .getByRole('alert')
      .filter({ hasText: /Outcome unknown.*may or may not/ })
      .waitFor()
    // Two old rows, the copy that was saved, and the same copy still staged make four.
    await cell(4, 'id').waitFor() // the table as it is now, and the row that is still staged
    // Sent again blindly, the insert would add the row a second time. The window has to ask first,
    // and the names at the end show mine from the copy just once.
    await press('Control+s')
    const review = page.getByRole('dialog', { name: 'A new row may already be saved' })
    await review.getByText('Drop my change').click()
    await nothingStaged(page)
    expect(await names()).toEqual(['mine', 'theirs', 'mine'])
  })
})
