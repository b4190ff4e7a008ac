// Asks real servers who blocks whom.

import pg from 'pg'
import { afterEach, expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  servers,
  type PostgresServer,
} from '../../../../tests/support/servers'
import { ACTIVITY_SQL } from './activity-sql'
import { filterSessions } from './filter-sessions'
import { lockGraph, lockTree } from './lock-graph'
import { readSession } from './server-session'

const clients: pg.Client[] = []
afterEach(() => Promise.all(clients.splice(0).map((client) => client.end())))

async function connect(server: PostgresServer, database: string, name: string) {
  const client = new pg.Client({ ...servers[server], database, application_name: name })
  await client.connect()
  clients.push(client)
  return client
}

test.each(['postgres15', 'postgres18'] as const)(
  'chains of blocked sessions show with their root on %s, a prepared transaction too',
  async (server) => {
    const database = await createPostgresDatabase(server)
    await runOnPostgres(
      server,
      database,
      `CREATE TABLE t (id int PRIMARY KEY, n int); INSERT INTO t VALUES (1, 0), (2, 0)`,
    )
    const inDatabase = async () => {
      const rows = await runOnPostgres(server, database, ACTIVITY_SQL)
      return rows.map(readSession).filter((session) => session.database === database)
    }
    const names = async () => {
      const sessions = await inDatabase()
      return lockTree(lockGraph(sessions)).map(
        ({ depth, node }) => '-'.repeat(depth) + (node.session?.application ?? String(node.id)),
      )
    }

    const root = await connect(server, database, 'root')
    await root.query('BEGIN; UPDATE t SET n = 1 WHERE id = 1')
    const waiting: Promise<unknown>[] = []
    for (const [index, name] of ['first', 'second', 'third'].entries()) {
      const client = await connect(server, database, name)
      waiting.push(client.query('UPDATE t SET n = 2 WHERE id = 1'))
      await expect.poll(names).toHaveLength(index + 2)
    }
    expect(await names()).toEqual(['root', '-first', '--second', '---third'])
    const [idle] = filterSessions(await inDatabase(), {
      search: 'ROOT',
      database,
      showsIdle: false,
      showsCurrent: false,
    })
    expect(idle).toMatchObject({ state: 'idle in transaction', canSeeAll: true })
    await root.query('ROLLBACK')
    await Promise.all(waiting)

    // One holds the row; the other has only read the table, and is in nobody's way.
    const gid = `it's ${database}`
    const prepare = (work: string, name: string) =>
      runOnPostgres(
        server,
        database,
        `BEGIN; ${work}; PREPARE TRANSACTION '${name.replaceAll("'", "''")}'`,
      )
    await prepare('UPDATE t SET n = 3 WHERE id = 2', gid)
    await prepare('SELECT FROM t', `${gid} reads`)
    try {
      const blocked = await connect(server, database, 'blocked')
      waiting.push(blocked.query('CREATE INDEX ON t (n)'))
      await expect.poll(names).toEqual([gid, '-blocked'])
      const [session] = (await inDatabase()).filter(({ application }) => application === 'blocked')
      expect(session?.prepared).toMatchObject([{ gid, owner: 'postgres', database }])
    } finally {
      for (const name of [gid, `${gid} reads`]) {
        await runOnPostgres(server, database, `ROLLBACK PREPARED '${name.replaceAll("'", "''")}'`)
      }
    }
    await Promise.all(waiting)
  },
)

test('a query that the server has cut cannot be run by mistake', async () => {
  const database = await createPostgresDatabase('postgres18')
  const client = await connect('postgres18', database, 'long')
  const whole = `SELECT 1 -- short`
  const queries: string[] = []
  for (const sql of [whole, `SELECT 1 -- ${'é'.repeat(2_000)}`]) {
    await client.query(sql)
    const sessions = (await runOnPostgres('postgres18', database, ACTIVITY_SQL)).map(readSession)
    queries.push(sessions.find(({ application }) => application === 'long')!.query)
  }
  expect(queries).toEqual([whole, expect.stringMatching(/é\n…$/)])
})
