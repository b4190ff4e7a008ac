// Mobile networks and VPNs stall for seconds, and everything that was sent meanwhile still arrives.

import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, test, vi } from 'vitest'
import { createMariaDbDatabase, mysqlConfig, runOnMariaDb } from '../../tests/support/mariadb'
import { startRelay } from '../../tests/support/relay'
import { createPostgresDatabase, runOnPostgres, servers } from '../../tests/support/servers'
import { postgresConfig } from '../../tests/support/worker'
import type { ConnectionConfig } from '../shared/connections/connection-config'
import { createDriver } from './engines'

// The user thinks for a while. A session that was idle for so long is tried before it is used.
const clock = Date.now.bind(Date)
/**
 * Only Date.now is shifted by this, while timers keep real time. The concurrent tests share it, so
 * it is only ever added to.
 */
let thoughtMs = 0
beforeAll(() => {
  // Uses the function bound before the spy was set, since calling Date.now here would call the
  // mock again without end.
  vi.spyOn(Date, 'now').mockImplementation(() => clock() + thoughtMs)
})
afterAll(() => {
  vi.restoreAllMocks()
})

const engines = {
  postgres: async () => {
    const database = await createPostgresDatabase('postgres15')
    // Asks without the driver under test, so a change that its session has not committed does not
    // show.
    const names = async () =>
      (await runOnPostgres('postgres15', database, 'SELECT name FROM goods')).map(
        ({ name }) => name,
      )
    return { server: servers.postgres15, config: postgresConfig('postgres15', database), names }
  },
  mysql: async () => {
    const database = await createMariaDbDatabase()
    const names = async () =>
      (await runOnMariaDb(database, 'SELECT name FROM goods')).map(([name]) => name)
    return { server: servers.mariadb, config: mysqlConfig(database), names }
  },
}

test.concurrent.for(['postgres', 'mysql'] as const)(
  'a stall ends no open transaction on %s',
  async (engine, { expect, onTestFinished }) => {
    const { server, config, names } = await engines[engine]()
    const relay = await startRelay(server)
    const driver = createDriver(engine)
    onTestFinished(async () => {
      await driver.disconnect()
      relay.stop()
    })
    // Overrides the host and port of the server, so that all the driver sends passes through the
    // relay.
    const way = { host: '127.0.0.1', port: relay.port }
    await driver.connect({ ...config, ...way } as ConnectionConfig)
    await driver.query('CREATE TABLE goods (name varchar(20))')
    await driver.query(`INSERT INTO goods VALUES ('old')`)
    await driver.sidebandQuery('SELECT 1', [], { timeoutMs: 1_000 })
    await driver.beginTransaction()
    await driver.query(`UPDATE goods SET name = 'new'`)

    // The session now looks idle for 20 s, without the test having to wait for it.
    thoughtMs += 20_000
    void relay.stall()
    // Awaited only near the end. Until then the catch turns a failure into a string, so that it is
    // no unhandled rejection.
    const sideRead = driver.sidebandQuery('SELECT 1', [], { timeoutMs: 1_000 }).catch(String)
    const cancelled = driver.query(`UPDATE goods SET name = 'never sent'`)
    // Lets the update get under way, so that the cancel finds something to stop.
    await pause(100)
    expect(await driver.cancelQuery()).toBe(true)
    await expect(cancelled).rejects.toThrow('canceling statement due to user request')
    // Not awaited yet, because no answer can arrive before the relay goes on.
    const committed = driver.commitTransaction()
    await pause(12_000) // longer than any question may stay unanswered
    relay.goOn()
    expect(await committed).toBe('none')
    // The update made before the stall was committed, and the cancelled one left no trace.
    expect(await names()).toEqual(['new'])
    await sideRead
    expect((await driver.sidebandQuery('SELECT 1')).rows).toEqual([[1]])
  },
)

test.concurrent.for(['postgres', 'mysql'] as const)(
  'whoever reconnects on a dead line on %s does not wait for locks of their own',
  async (engine, { expect, onTestFinished }) => {
    const { server, config, names } = await engines[engine]()
    const relay = await startRelay(server)
    const driver = createDriver(engine)
    onTestFinished(async () => {
      await driver.disconnect()
      relay.stop()
    })
    const way = { host: '127.0.0.1', port: relay.port }
    await driver.connect({ ...config, ...way } as ConnectionConfig)
    await driver.query('CREATE TABLE goods (name varchar(20))')
    await driver.query(`INSERT INTO goods VALUES ('old')`)
    await driver.beginTransaction()
    await driver.query(`UPDATE goods SET name = 'lost'`)
    void relay.stall()
    // The line is stalled, so the server may not learn of this, and the old session could still
    // hold its lock on the row.
    await driver.disconnect()
    // Takes the plain config, and so goes straight to the server, past the stalled relay.
    await driver.connect(config)
    // Changes the same row as the open transaction did, so it would hang here if that lock were
    // still held.
    await driver.query(`UPDATE goods SET name = 'new'`)
    expect(await names()).toEqual(['new'])
  },
)
