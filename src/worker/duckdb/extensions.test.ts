/*
 * Tests loading extensions, attaching Postgres and creating views without a real DuckDB. A fake
 * run function or create function records or refuses what it is given, and the tests compare the
 * statements and the error texts.
 */
import { expect, test } from 'vitest'
import { attachPostgres } from './attach-postgres'
import { createViews } from './create-views'
import { loadExtension } from './load-extension'

/** Stands in for a session, since the extensions cannot be downloaded everywhere. */
function session(refuses: (sql: string) => string | undefined | false) {
  // Holds only accepted statements, in order; a refused one throws before it is recorded.
  const ran: string[] = []
  const run = async (sql: string) => {
    const refusal = refuses(sql)
    if (refusal) throw new Error(refusal)
    ran.push(sql)
  }
  return { ran, run }
}

test('an extension is downloaded only with consent', async () => {
  let isInstalled = false
  const { ran, run } = session((sql) => {
    // Set before the refusal is decided, so INSTALL itself succeeds and LOAD fails until then.
    if (sql.startsWith('INSTALL')) isInstalled = true
    return !isInstalled && 'IO Error: no such file.\n\nCandidate extensions: json'
  })
  await expect(loadExtension(run, 'excel')).rejects.toMatchObject({
    code: 'EXCEL_EXTENSION_MISSING', // for which the page offers the download
    message:
      "DuckDB's Excel extension is not installed. It is a one-time download from extensions.duckdb.org (no such file).",
  })
  // The failed LOAD alone must not lead to a download.
  expect(isInstalled).toBe(false)
  await loadExtension(run, 'excel', true)
  expect(ran).toEqual(['INSTALL excel', 'LOAD excel'])
  await expect(loadExtension(session(() => 'offline').run, 'postgres', true)).rejects.toThrow(
    "Could not download DuckDB's Postgres extension (offline).",
  )
})

test('a password reaches only the secret, and no error', async () => {
  const attachment = {
    alias: 'pg_shop',
    host: 'db',
    port: 5432,
    database: "it's",
    user: 'ann',
    password: "p'w",
    sslmode: 'verify-ca' as const,
    sslrootcert: "/my ca's.pem",
  }
  const { ran, run } = session(() => undefined)
  await attachPostgres(run, attachment)
  // Quotes are doubled for SQL. In the certificate path the quote first gets a backslash for the
  // connection string and is then doubled, so ' ends up as \''.
  expect(ran).toEqual([
    `CREATE TEMPORARY SECRET "ketrel_secret_pg_shop" (TYPE postgres, HOST 'db', PORT 5432, ` +
      `DATABASE 'it''s', USER 'ann', PASSWORD 'p''w')`,
    `ATTACH 'connect_timeout=10 sslmode=verify-ca sslrootcert=''/my ca\\''s.pem''' AS "pg_shop" ` +
      `(TYPE postgres, SECRET "ketrel_secret_pg_shop", READ_ONLY)`,
  ])
  const failing = session((sql) => `IO Error: no login for ann with p'w near ${sql}\n\nLINE 1: p'`)
  const failure = attachPostgres(failing.run, attachment)
  await expect(failure).rejects.toThrow(
    'Could not attach Postgres as pg_shop: no login for ann with (hidden) near',
  )
  // Matches both p'w and its doubled form p''w.
  await expect(failure).rejects.not.toThrow(/p'+w/)
})

test('a sheet that cannot be read is left out while its workbook has others', async () => {
  const sheet = (name: string, path = '/book.xlsx') =>
    ({ view: name, path, kind: 'xlsx', sheet: name }) as const
  const create = async ({ view }: { view: string }) => {
    if (view === 'Q2') throw new Error('Binder Error: no rows')
    return {}
  }
  // Both sheets share /book.xlsx, so Q1 is enough to keep the workbook. Below, Q1 belongs to
  // /a.xlsx, which leaves book.xlsx with no readable sheet, and the whole call fails.
  expect(await createViews(create, [sheet('Q1'), sheet('Q2')])).toMatchObject([{ view: 'Q1' }])
  await expect(createViews(create, [sheet('Q1', '/a.xlsx'), sheet('Q2')])).rejects.toThrow(
    'Could not read book.xlsx: Q2: no rows',
  )
})
