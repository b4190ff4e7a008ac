// What the road from the page to the database adds to a statement, beside the bare libraries it is made of.

import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import pg from 'pg'
import { afterAll, beforeAll, test } from 'vitest'
import { WebSocketServer } from 'ws'
import type { KetrelApi } from '../../src/shared/bridge/ketrel-api'
import { startApplication, type RunningApplication } from '../support/application'
import { barePage, type BarePage } from '../support/bare-page'
import { longestFreeze } from '../support/longest-freeze'
import { holdTo, median, sample } from '../support/measure'
import { createPostgresDatabase, servers } from '../support/servers'
import { postgresConfig } from '../support/worker'

declare const ketrel: KetrelApi

const MEBIBYTE = 1_024 * 1_024

let app: RunningApplication
let page: BarePage
let bare: pg.Client

beforeAll(async () => {
  const database = await createPostgresDatabase('postgres18')
  // The bare client reads the same database as the window, so both sides fetch the same rows.
  bare = new pg.Client({ ...servers.postgres18, database })
  await bare.connect()
  // No dates: the bare client would spend time on parsing them, and Ketrel does not.
  await bare.query(`
    CREATE TABLE orders AS SELECT i AS id, i % 977 AS customer, i * 1000003::int8 AS serial,
      (i * 0.37)::numeric(12, 2) AS total, i / 7.0::float8 AS weight, i % 3 = 0 AS paid,
      md5(i::text)::uuid AS token, 'customer' || i || '@example.com' AS email,
      (ARRAY['new', 'sent', 'returned'])[i % 3 + 1] AS state, nullif('Note ' || i % 5, 'Note 0') AS note
    FROM generate_series(1, 10000) i;
    CREATE TABLE letters (id int, body text STORAGE PLAIN);
    INSERT INTO letters SELECT i, repeat(md5(i::text), 128) FROM generate_series(1, 8192) i;
    ANALYZE`)
  app = await startApplication()
  await app.page.getByLabel('Host').waitFor()
  page = await barePage(app)
  await page.evaluate(
    async (config) => {
      // Otherwise the page would connect by itself after a reload, in the middle of a run.
      const settings = { autoConnectOnLaunch: false, resultMaxMegabytes: 256 }
      // The settings come before the connection, so that they already hold for its first
      // statement.
      await ketrel.settings.set({ ...settings, auditAllConnections: true })
      await ketrel.conn.connect(config)
    },
    postgresConfig('postgres18', database),
  )
})
afterAll(async () => {
  await bare.end()
  await app.quit()
})

test('10,000 rows by 10 columns', async () => {
  const sql = 'SELECT * FROM orders'
  const ratios = await sideBySide(
    31,
    () => timeInPage(sql, 10_000),
    () => timeBare(sql),
  )
  holdTo('10,000 rows, beside bare pg', ratios, 2, 'times')
})

test('a hundred small statements in a row, with a full history', async () => {
  const sql = 'SELECT 1'
  await timeInPage(sql, 1, 5_000) // as many as the history keeps
  const added = await sample(9, async () => {
    // Both sides run a hundred statements and the difference is shared out: 250 ms against 50 ms
    // is 2 ms added to each.
    return ((await timeInPage(sql, 1, 100)) - (await timeBare(sql, 100))) / 100
  })
  holdTo('added to a small statement', added, 3)
})

test('a result of 32 MiB', async () => {
  // The page's rules would keep the bare socket out.
  await page.send('Page.enable')
  // A page takes up its content rules while it loads, so the bypass works only after the reload
  // that follows.
  await page.send('Page.setBypassCSP', { enabled: true })
  await page.reload()
  // Port 0 lets the system pick a free one. It is known once the server listens, which is why that
  // is awaited before the address is read.
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await once(server, 'listening')
  // As large as the bodies in letters: 8,192 rows of 128 times 32 characters are 32 MiB.
  const bytes = Buffer.alloc(32 * MEBIBYTE, 'letter')
  server.on('connection', (socket) => socket.on('message', () => socket.send(bytes)))
  const timeBareSocket = () => page.evaluate(receiveBare, (server.address() as AddressInfo).port)
  const timeResult = () => timeInPage('SELECT * FROM letters', 8_192) // the server's time included

  const ratios = await sideBySide(5, timeResult, timeBareSocket)
  holdTo('32 MiB, beside a bare WebSocket', ratios, 2.5, 'times')
  // Only the length is handed to the page. Sending the bytes themselves through evaluate would be
  // work of another kind.
  const decoding = await sample(3, () => page.evaluate(decodeBare, bytes.length))
  const freezes = await sample(3, () => longestFreeze(page, timeResult))
  // The goal is what one bare decoding of as many bytes takes on this machine.
  holdTo('longest freeze meanwhile, beside decoding', freezes, Math.round(median(decoding)))
  server.close()
})

/**
 * Runs inside the page, so it can use its argument and the page's globals but nothing from this
 * module. The clock starts after the socket has opened, which leaves the connecting out.
 */
async function receiveBare(port: number): Promise<number> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`)
  socket.binaryType = 'arraybuffer'
  // The promise's two functions are named after the socket's handlers, so Object.assign can put
  // them in place: opening resolves, an error rejects.
  await new Promise((onopen, onerror) => Object.assign(socket, { onopen, onerror }))
  const start = performance.now()
  socket.send('')
  // The server sends everything as one message, so the first to arrive is also the last.
  await new Promise((arrived) => (socket.onmessage = arrived))
  socket.close()
  return performance.now() - start
}

/**
 * The array is filled before the clock starts. Every byte is 97, the letter a, so the decoder gets
 * plain ASCII as it does from the table.
 */
function decodeBare(length: number): number {
  const bytes = new Uint8Array(length).fill(97)
  const start = performance.now()
  new TextDecoder().decode(bytes)
  return performance.now() - start
}

/** Measures both sides in turns and returns the ratios, so that a busy moment of the machine affects both. */
async function sideBySide(
  turns: number,
  timeOurs: () => Promise<number>,
  timeTheirs: () => Promise<number>,
): Promise<number[]> {
  const theirs: number[] = []
  // The bare side goes first in each turn. The division below pairs by position, so both lists
  // must keep the order of the turns.
  const ours = await sample(turns, async () => {
    theirs.push(await timeTheirs())
    return timeOurs()
  })
  // The first time is shown beside the median because a first run often includes warming up.
  const show = (times: number[]) =>
    `${median(times).toFixed(1)} ms, ${times[0]?.toFixed(1)} at first`
  process.stdout.write(`Ketrel ${show(ours)}; bare ${show(theirs)}\n`)
  // 30 ms against 20 ms in the same turn gives 1.5.
  return ours.map((time, turn) => time / theirs[turn]!)
}

/**
 * The loop runs in the page, so the way from the test to the page isn't part of the time. The rows
 * are counted because a result that was cut short would pass for a fast one.
 */
function timeInPage(sql: string, rowCount: number, times = 1): Promise<number> {
  return page.evaluate(
    async ({ sql, rowCount, times }) => {
      const start = performance.now()
      for (let run = 0; run < times; run++) {
        const { rows } = await ketrel.query.run(sql)
        if (rows.length !== rowCount) throw new Error(`${rows.length} rows arrived.`)
      }
      return performance.now() - start
    },
    { sql, rowCount, times },
  )
}

async function timeBare(text: string, times = 1): Promise<number> {
  const start = performance.now()
  // Rows as arrays spare the bare client the building of an object for each row.
  for (let run = 0; run < times; run++) await bare.query({ text, rowMode: 'array' })
  return performance.now() - start
}
