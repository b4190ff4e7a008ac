/*
 * Makes a connection fail with a chosen message and compares what an audience may read with the
 * expected text. The connect call of the session store rejects, the store records what was tried,
 * and withoutPlaces hides those hosts, ports and folders in the error. The record comes from the
 * store, so each case covers both how it is gathered and how it is used.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openSessionStore } from '../../../tests/support/session-store'

afterEach(() => vi.unstubAllGlobals())

const address = { host: 'db', port: 5433, database: 'shop', user: 'me', password: 'hunter2' }
const unsaved = { id: 'team-1', name: 'Team', engine: 'postgres', ...address }
/**
 * The port 1 left here must not count as tried: the message of this case ends in “step 1”, which
 * has to stay readable.
 */
const files = {
  ...unsaved,
  engine: 'duckdb',
  host: 'local',
  port: 1,
  database: '/home/ann/x.duckdb',
}

test.each([
  [
    'a connection of the team',
    unsaved,
    '“DB:5433” took dbname=shop and closed at 12:30:45. connect ECONNREFUSED fe80::7:5433',
    '“•••” took dbname=shop and closed at 12:30:45. connect ECONNREFUSED •••',
  ],
  [
    'several servers, one of which is named like another',
    { ...unsaved, engine: 'redis', host: 'db:7000, db.example.com:7001' },
    'ENOTFOUND db.example.com:7001, then db',
    'ENOTFOUND •••, then •••',
  ],
  [
    'behind a tunnel, with a certificate for other names',
    { ...unsaved, id: 'tunnelled', tls: { mode: 'verify-full', servername: 'main' } },
    '“gate” was reached. Host: main. is not in the cert’s altnames: DNS:a.corp, DNS:b.corp',
    '“•••” was reached. Host: •••. is not in the cert’s altnames: DNS:•••, DNS:•••',
  ],
  [
    'files with a saved connection beside them',
    { ...files, duckdb: { files: ['/home/ann/a.csv'], attachConnectionIds: ['a'] } },
    'No file at /home/ann/x.duckdb or /home/ann/a.csv. Local server "localhost" on port 5432, step 1',
    'No file at x.duckdb or a.csv. Local server "•••" on port •••, step 1',
  ],
])('an audience does not learn where it led: %s', async (_, config, text, shown) => {
  const { session, settings } = await openSessionStore({
    'conn.connect': () => Promise.reject(new Error(text)),
  })
  const { withoutPlaces } = await import('./use-shown-failure')
  // Only the case with the id “tunnelled” goes through this host, so “gate” has to be hidden
  // there. It is set before loadSettings.
  settings.connectionSsh = { tunnelled: { host: 'gate', port: 22, user: 'me' } }
  await session.getState().loadSettings()
  await session.getState().connect(config as never)
  const { tried, connectionError } = session.getState()
  expect(withoutPlaces(connectionError!, tried)).toBe(shown)
  // The record of what was tried stays in the session state, so the password must not get into it.
  expect(JSON.stringify(tried)).not.toContain('hunter2')
})
