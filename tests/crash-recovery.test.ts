// What the user typed and staged is there again after a crash, once, whatever died and when.

import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startApplication, type RunningApplication } from './support/application'
import { commitInWindow } from './support/commit-in-window'
import { connectInWindow } from './support/connect-in-window'
import { createPostgresDatabase, runOnPostgres } from './support/servers'

let app: RunningApplication
let database: string

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  // A new row is saved only when the test says so, after COMMIT was sent: the worst moment for a crash. The
  // server doesn't look whether its client is still there: every five seconds, as Ketrel has it do, is too soon for a test
  // on a busy machine, and undoes the COMMIT.
  await runOnPostgres(
    'postgres18',
    database,
    `CREATE TABLE notes (id int PRIMARY KEY, name text);
     INSERT INTO notes SELECT i, 'old' FROM generate_series(1, 3) i;
     CREATE TABLE may_commit ();
     CREATE FUNCTION linger() RETURNS trigger LANGUAGE plpgsql SET client_connection_check_interval = 0
       AS $$ BEGIN
         WHILE NOT EXISTS (SELECT FROM may_commit) LOOP PERFORM pg_sleep(0.05); END LOOP;
         RETURN NULL;
       END $$;
     CREATE CONSTRAINT TRIGGER slow_commit AFTER INSERT ON notes
       DEFERRABLE INITIALLY DEFERRED FOR EACH ROW EXECUTE FUNCTION linger()`,
  )
  app = await startApplication()
  const { page } = app
  await connectInWindow(page, database)
  await page.getByRole('searchbox', { name: 'Search tables' }).fill('notes')
  await page.keyboard.press('Enter')
  await cell(1, 'name').waitFor()
  await allowEdits()
})

const journal = () => readFileSync(join(app.dataFolder, 'recovery', 'journal.json'), 'utf8')
const editorText = async () =>
  (await app.page.locator('.monaco-editor .view-lines').innerText()).replace(/\s+/g, ' ')
const openTab = (name: string) => app.page.getByRole('tab', { name }).click()
const notice = (text: string) => app.page.getByRole('status').getByText(text).waitFor()
async function allowEdits(): Promise<void> {
  const safeMode = app.page.getByRole('button', { name: 'Click to allow edits.' })
  if (await safeMode.isVisible()) await safeMode.click()
}
const cell = (row: number, column: 'id' | 'name') =>
  app.page
    .getByRole('grid', { name: 'notes rows' })
    .getByRole('row')
    .nth(row)
    .getByRole('gridcell')
    .nth(column === 'id' ? 0 : 1)

async function change(row: number, column: 'id' | 'name', value: string): Promise<void> {
  await cell(row, column).click()
  await app.page.keyboard.type(value)
  await app.page.keyboard.press('Enter')
}

async function killInWindow(victim: 'renderer' | 'browser'): Promise<void> {
  const devTools = await app.page.context().browser()?.newBrowserCDPSession()
  const { processInfo = [] } = (await devTools?.send('SystemInfo.getProcessInfo')) ?? {}
  // A blank page may have a process of its own, which has had nothing to do.
  const [busiest] = processInfo
    .filter(({ type }) => type === victim)
    .toSorted((one, other) => other.cpuTime - one.cpuTime)
  process.kill(Number(busiest?.id), 'SIGKILL')
}

async function killEverything(): Promise<void> {
  const { pid } = app.process
  const children = execFileSync('pgrep', ['-P', `${pid}`], { encoding: 'utf8' }).split('\n')
  for (const id of [pid, ...children.filter(Boolean)]) process.kill(Number(id), 'SIGKILL')
  await app.ended
}

test('work comes back with the window, even if the user never paused', async () => {
  await change(1, 'name', 'new')
  await app.page.keyboard.press('Control+t')
  for (const [death, victim] of (['renderer', 'browser'] as const).entries()) {
    await app.page.locator('.monaco-editor .view-lines').click()
    await app.page.keyboard.press('Control+End')
    const typing = app.page.keyboard.type(`-- ${victim} ${'x'.repeat(2_000)}`, { delay: 30 })
    typing.catch(() => {})
    await expect.poll(journal).toContain(`-- ${victim} xxx`)
    await killInWindow(victim)
    await expect.poll(() => app.output().split('ended unexpectedly').length).toBe(death + 2)
    await app.attachAgain()
    await notice('Restored 3 tabs and 1 unsaved edit.')
    await expect.poll(editorText).toContain(`-- ${victim} xxx`)
    await openTab('notes')
    await expect.poll(() => cell(1, 'name').textContent()).toBe('new')
    await openTab('query-2')
  }
})

test('a new row is not added twice when everything dies while it is being saved', async () => {
  await openTab('notes')
  await allowEdits()
  await change(1, 'name', 'newer')
  await cell(3, 'id').click()
  await app.page.keyboard.press('Control+d')
  await change(4, 'id', '4')
  await app.page.keyboard.press('Control+s')
  const committing = `SELECT FROM pg_stat_activity
    WHERE datname = current_database() AND state = 'active' AND query = 'COMMIT'`
  await expect.poll(() => runOnPostgres('postgres18', database, committing)).toHaveLength(1)
  await killEverything()
  await runOnPostgres('postgres18', database, 'INSERT INTO may_commit DEFAULT VALUES')

  app = await startApplication(app.dataFolder)
  await notice('2 edits were being committed when Ketrel stopped and may already be saved.')
  const stored = () => runOnPostgres('postgres18', database, 'SELECT * FROM notes ORDER BY id')
  await expect.poll(stored).toHaveLength(4)
  await app.page.getByRole('treeitem', { name: 'notes' }).waitFor() // so that the key of the table is known
  await allowEdits()
  await app.page.keyboard.press('Control+s')
  const dialog = app.page.getByRole('dialog')
  await dialog.getByText('A new row in public.notes uses a key that already exists').waitFor()
  await dialog.getByRole('button', { name: 'Drop my change' }).click()
  await commitInWindow(app.page) // the other change was saved before the crash, which is no conflict
  expect(await stored()).toMatchObject([{ name: 'newer' }, {}, {}, { id: 4 }])
})

test('staged edits survive a reload, and the end of the machine, which asks nobody', async () => {
  await allowEdits()
  await change(2, 'name', 'late')
  await expect.poll(journal).toContain('late')
  const restored = 'tabs and 1 unsaved edit.'
  await app.page.reload()
  await notice(restored)
  await app.quit()

  app = await startApplication(app.dataFolder)
  await notice(restored)
  await openTab('notes')
  await expect.poll(() => cell(2, 'name').textContent()).toBe('late')
  expect(
    await app.page.getByRole('status').getByText('It comes back when you connect').count(),
  ).toBe(0)
})
