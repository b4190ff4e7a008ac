// All that a model is sent, on each kind of server and with each consent given and refused. The model is
// scripted and asks for whatever it can; the data are real, and each kind of them has words that are found
// nowhere else.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { afterAll, expect, test } from 'vitest'
import type { ConnectionConfig } from '../src/shared/connections/connection-config'
import { startApplication, type RunningApplication } from './support/application'
import { chooseFile } from './support/choose-file'
import { clickhouseConfig, createClickhouseDatabase, runOnClickhouse } from './support/clickhouse'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from './support/mariadb'
import { startModelServer } from './support/model-server'
import { catIndex, startOpenSearch } from './support/opensearch-server'
import { openRedis, redisConfig } from './support/redis'
import { createPostgresDatabase, runOnPostgres, servers } from './support/servers'
import { fileConfig, postgresConfig } from './support/worker'

const model = await startModelServer()
const folder = mkdtempSync(join(tmpdir(), 'ketrel-sends-'))
afterAll(() => rmSync(folder, { recursive: true }))

const TABLE = 'members (id int, nickname varchar(20), password varchar(20))'
const VIEW = 'CREATE VIEW guests AS SELECT id, nickname, password AS remark FROM members'
const ROW = "INSERT INTO members VALUES (1, 'Zyxada', 'hunter2')"
const TYPED = `SELECT id FROM members WHERE "password" = 'hunter2' AND id = 4711`

const engines: Record<string, () => Promise<ConnectionConfig>> = {
  async PostgreSQL() {
    const database = await createPostgresDatabase('postgres18')
    await runOnPostgres('postgres18', database, `CREATE TABLE ${TABLE}; ${ROW}; ${VIEW}`)
    return postgresConfig('postgres18', database)
  },
  async MariaDB() {
    const database = await createMariaDbDatabase()
    await runOnMariaDb(database, `CREATE TABLE ${TABLE}`, ROW, VIEW)
    return mysqlConfig(database)
  },
  async ClickHouse() {
    const database = await createClickhouseDatabase()
    await runOnClickhouse(database, `CREATE TABLE ${TABLE} ENGINE = Memory`, ROW, VIEW)
    return clickhouseConfig(database)
  },
  async SQLite() {
    const file = join(folder, 'members.db')
    new Database(file).exec(`CREATE TABLE ${TABLE}; ${ROW}; ${VIEW}`).close()
    return fileConfig('sqlite', file)
  },
  async Redis() {
    const redis = await openRedis(servers.redis, 13)
    await redis.hset('members:1', { nickname: 'Zyxada', password: 'hunter2' })
    return redisConfig(servers.redis, { database: '13' })
  },
  async OpenSearch() {
    const _source = { nickname: 'Zyxada', password: 'hunter2' }
    const hits = { total: { value: 1 }, hits: [{ _index: 'members', _id: '1', _source }] }
    const cluster = await startOpenSearch([
      [/_cat\/indices/, { json: [catIndex('members')] }],
      [/_search/, { json: { took: 1, hits } }],
    ])
    return cluster.config
  },
}

const call = (name: string, args: object) => ({ calls: [{ name, args }] })
const reads: Record<string, ReturnType<typeof call>> = {
  Redis: call('redis_command', { parts: ['HGETALL', 'members:1'] }),
  OpenSearch: call('os_search', { index: 'members', body: '{"query":{"match_all":{}}}' }),
}

test.each(Object.entries(engines))('on %s', async (engine, prepare) => {
  const config = { ...(await prepare()), id: 'here', name: 'Members here' }
  const app = await startApplication(undefined, {
    KETREL_AI_ENDPOINT: model.chatUrl,
    KETREL_AI_MODELS_URL: model.modelsUrl,
  })
  try {
    if (config.engine === 'sqlite') {
      const picked = app.page.evaluate(() => ketrel.conn.pickSqliteFile('open'))
      await chooseFile(app.page, config.database, picked) // else it would not be kept
    }
    await app.page.evaluate((saved) => ketrel.vault.save(saved), config)
    for (const names of [true, false]) {
      for (const rows of [false, true]) {
        const sent = await record(app, engine, { names, rows })
        const consent = `with names ${names}, rows ${rows}: ${sent}`
        expect(sent, consent).not.toContain('hunter2')
        expect(sent.includes('Zyxada'), consent).toBe(rows)
        // The names of columns come with the rows; without both, neither is there.
        const isSql = !(engine in reads)
        if (isSql || rows || !names) expect(sent.includes('nickname'), consent).toBe(names || rows)
        expect(sent.includes('id = 4711'), consent).toBe(isSql && names) // the open tab
      }
    }
  } finally {
    await app.quit()
  }
})

/** Everything in the requests but what the model itself has said. */
async function record(
  app: RunningApplication,
  engine: string,
  { names, rows }: { names: boolean; rows: boolean },
): Promise<string> {
  await app.page.evaluate(
    ({ names, rows }) =>
      ketrel.settings.set({
        openrouterApiKey: 'or-1',
        aiSendSchema: names,
        autoConnectOnLaunch: false,
        connectionAiRowData: { here: rows },
      }),
    { names, rows },
  )
  await app.page.reload()
  await app.attachAgain()
  const { page } = app
  const home = page
    .getByRole('main')
    .getByRole('button', { name: /^Members here/ })
    .first()
  const opened = page.getByTitle('Members here — tables and queries')
  const editor = page.locator('.monaco-editor .view-lines')
  const isSql = !(engine in reads)
  await home.press('Enter')
  await opened.waitFor()
  if (isSql) {
    await editor.click()
    await page.keyboard.press('Control+a')
    await page.keyboard.insertText(TYPED)
  }

  const read = reads[engine] ?? call('query_database', { sql: 'SELECT * FROM guests' })
  const run = call('run_query', { sql: 'SELECT * FROM members' })
  model.requests.length = 0
  model.answers.splice(
    0,
    Infinity,
    ...(rows ? [read] : []),
    ...(isSql ? [run] : []),
    'That is all.',
  )
  const box = page.getByLabel('Message the assistant')
  if (!(await box.isVisible())) await page.keyboard.press('Control+l')
  await box.fill('Who is a member?')
  await box.press('Enter')
  if (isSql) await page.getByRole('button', { name: /^Run run query/ }).click()
  await page.getByText('That is all.').last().waitFor()
  return JSON.stringify(
    model.requests.flatMap(({ messages }) => messages.filter(({ role }) => role !== 'assistant')),
  )
}
