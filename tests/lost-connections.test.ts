// What the user reads and can go on with when the server's session, the tunnel or the worker dies.

import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { KetrelApi, KetrelEvents } from '../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from './support/application'
import { startCommitRelay } from './support/commit-relay'
import { connectInWindow } from './support/connect-in-window'
import { startRelay } from './support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { postgresConfig } from './support/worker'

declare const ketrel: KetrelApi
declare const ketrelEvents: KetrelEvents

let app: RunningApplication
let database: string
let relay: Awaited<ReturnType<typeof startCommitRelay>>
const user = `clerk_${crypto.randomUUID().slice(0, 8)}`

const onServer = (sql: string) => runOnPostgres('postgres18', database, sql)
const ours = `FROM pg_stat_activity WHERE datname = current_database() AND application_name ~ '^ketrel'`
const shows = (text: string) => app.page.getByText(text).first().waitFor()

beforeAll(async () => {
  database = await createPostgresDatabase('postgres18')
  await onServer(`CREATE TABLE visits (page text);
    CREATE ROLE ${user} SUPERUSER LOGIN PASSWORD '${servers.postgres18.password}'`)
  relay = await startCommitRelay(servers.postgres18)
  app = await startApplication()
  await app.page.getByLabel('User').fill(user)
  await connectInWindow(app.page, database, relay.address)
})
afterAll(async () => {
  await app.quit()
  await onServer(`DROP ROLE ${user}`)
  relay.stop()
})

async function run(sql: string): Promise<void> {
  const { page } = app
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText(sql)
  await page.keyboard.press('Control+Enter')
}

async function insertInTransaction(): Promise<void> {
  await run('BEGIN')
  await app.page.getByRole('button', { name: 'Roll back' }).waitFor()
  await run(`INSERT INTO visits VALUES ('home') RETURNING 'in' || 'serted'`)
  await shows('inserted')
}

test('an error is no lost connection because of its words', async () => {
  await run('SELECT * FROM econnreset')
  await shows('relation "econnreset" does not exist')
  expect(await app.page.getByText('connection dropped').count()).toBe(0)
})

test('a commit whose answer was lost is not called a failed one', async () => {
  await insertInTransaction()
  relay.loseNextCommit()
  await app.page.getByRole('button', { name: 'Commit transaction' }).click()
  await shows('Outcome unknown')
  expect(await app.page.getByText('ended with the connection').count()).toBe(0)
  await run(`SELECT count(*) || ' was saved' FROM visits`)
  await shows('1 was saved')
  await onServer('TRUNCATE visits')
})

test('made-up rows whose answer was lost are not offered a second time unseen', async () => {
  const { page } = app
  await onServer('CREATE TABLE guests (id serial PRIMARY KEY, name text)')
  await page.keyboard.press('Control+r')
  await page.getByRole('treeitem', { name: 'guests' }).click()
  await page.getByRole('button', { name: /Click to allow edits/ }).click()
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Generate mock rows…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Generate mock rows' })
  relay.loseNextCommit()
  await dialog.getByRole('button', { name: 'Generate 10 rows' }).click()
  await dialog.getByText('The rows may have been saved.').waitFor()
  await dialog.getByLabel('Rows').press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('gridcell', { name: '10', exact: true }).waitFor()
  expect(await onServer('SELECT count(*)::int FROM guests')).toEqual([{ count: 10 }])
  await page.getByRole('tab', { name: /^query-1/ }).click()
})

test('a killed server session takes the open transaction along, and the window says so at once', async () => {
  await insertInTransaction()
  await onServer(`SELECT pg_terminate_backend(pid) ${ours}`)
  await shows('The open transaction ended with the connection')
  await app.page.getByRole('button', { name: 'Roll back' }).waitFor({ state: 'detached' })
  await run(`INSERT INTO visits VALUES ('about')`)
  await shows('the transaction was rolled back by the server and nothing was re-run')
  await run(`SELECT count(*) || ' visits' FROM visits`)
  await shows('0 visits')
})

test('a killed worker is told with the transaction it held, and the connection comes back', async () => {
  await insertInTransaction()
  const worker = execFileSync('pgrep', ['-P', `${app.process.pid}`, '-f', 'ketrel-db-worker'])
  process.kill(Number(worker), 'SIGKILL')
  await shows('What was not committed has been rolled back.')
  await run(`INSERT INTO visits VALUES ('about')`) // opens the connection again
  await app.page.keyboard.press('End')
  await shows('Nothing was run, because you went on meanwhile.')
  await run(`INSERT INTO visits VALUES ('about')`)
  await shows('Gone with it: the open transaction. This statement was not run.')
  await run(`SELECT count(*) || ' visits still' FROM visits`)
  await shows('0 visits still')
})

test('whoever types on after the password was changed loses nothing, and Run asks for the new one', async () => {
  const { page } = app
  await run('SELECT 40 + 2')
  await page.getByRole('gridcell', { name: '42' }).waitFor()
  await page.keyboard.press('Control+End')
  await onServer(`ALTER ROLE ${user} PASSWORD 'new'; SELECT pg_terminate_backend(pid) ${ours}`)
  await page.keyboard.type(' + 1 + 1 + 1 + 1 + 1 + 1 + 1 + 1', { delay: 60 })
  await shows('The password was rejected')
  await page.getByRole('button', { name: /^Hide left sidebar/ }).waitFor() // the bar keeps what belongs to the screen
  await page.keyboard.type(' + 1')
  await page.getByRole('gridcell', { name: '42' }).waitFor()

  await page.keyboard.press('Control+Enter')
  await page.locator('#conn-password:focus').waitFor()
  await page.keyboard.type('new')
  await page.keyboard.press('Enter')
  await page.locator('.monaco-editor :focus').waitFor()
  await page.keyboard.press('Control+Enter')
  await page.getByRole('gridcell', { name: '51' }).waitFor()
})

test('a broken tunnel is opened once for all who met it, and again as soon as its server is back', async () => {
  const sshRelay = await startRelay(servers.ssh)
  const { host, user, privateKeyFile: privateKeyPath } = servers.ssh
  const heard = await app.page.evaluateHandle(
    async ({ config, tunnel }) => {
      const heard: string[] = []
      ketrelEvents.on('ketrel:ssh:hostKeyPrompt', ({ requestId }) => {
        void ketrel.conn.respondHostKey(requestId, true)
      })
      const events = ['ketrel:conn:asleep', 'ketrel:conn:recovered', 'ketrel:worker:reset'] as const
      for (const event of events) ketrelEvents.on(event, () => heard.push(event))
      await ketrel.settings.set({ connectionSsh: { test: tunnel as never } })
      await ketrel.conn.connect(config)
      return heard
    },
    {
      config: postgresConfig('postgres18', database),
      tunnel: { host, port: sshRelay.port, user, privateKeyPath },
    },
  )
  const read = (...numbers: number[]) =>
    app.page.evaluate((numbers) => {
      const reads = numbers.map((number) => ketrel.query.run(`SELECT ${number}`))
      return Promise.all(reads.map((read) => read.then(({ rows }) => rows[0]?.[0], String)))
    }, numbers)

  // What is sent while the line breaks may have run, so it would not be sent again.
  const isNoticed = () =>
    expect.poll(async () => (await heard.jsonValue()).at(-1)).toMatch(/asleep/)
  sshRelay.cut()
  await isNoticed()
  expect(await read(1, 2, 3)).toEqual([1, 2, 3])
  sshRelay.stop()
  await isNoticed()
  expect(await read(4)).toEqual([expect.stringContaining('connection lost')])
  const back = await startRelay(servers.ssh, sshRelay.port)
  expect(await read(5)).toEqual([5])
  const lossAndReturn = ['ketrel:conn:asleep', 'ketrel:conn:recovered']
  expect(await heard.jsonValue()).toEqual([...lossAndReturn, ...lossAndReturn])
  back.stop()
})
