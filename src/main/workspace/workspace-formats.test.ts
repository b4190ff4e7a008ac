/*
 * Pins down how workspace texts are read and written, and which messages the user sees when they
 * are wrong. Connection entries go through the parser alone. Single profiles are parsed, resolved
 * against a fixed environment and summarized, so one string shows the outcome. Queries are
 * serialized and parsed back, and new query paths are chosen against a list of taken ones.
 */
import { expect, test } from 'vitest'
import { errorText } from '../../shared/errors/error-text'
import { parseConnectionsFile, WorkspaceProfile } from './connections-file'
import { newQueryPath, parseQueryFile, serializeQueryFile } from './query-file'
import { resolveProfile, summarizeProfile } from './resolve-profile'

test('what is wrong in connections.json is named, and the rest can be used', () => {
  const local = { id: 'local', name: 'Local', host: 'localhost' }
  // The problems below name entries by their position in this array, good ones included. The first
  // `local` wins over its duplicate, and the last entry needs no host because its engine is
  // sqlite.
  const connections = [
    local,
    { ...local, name: 'Again' },
    { ...local, id: 'secret', password: '' },
    { ...local, id: 'no spaces' },
    { ...local, id: 'odd', sslCert: 'x' },
    { id: 'nowhere', name: 'Nowhere' },
    { ...local, id: 'zero', port: 0 },
    { id: 'file', name: 'File', engine: 'sqlite', database: 'app.db' },
  ]
  const { profiles, problems } = parseConnectionsFile(JSON.stringify({ version: 1, connections }))
  expect(profiles.map(({ id, name }) => [id, name])).toEqual([
    ['local', 'Local'],
    ['file', 'File'],
  ])
  expect(problems).toEqual([
    'connections[1]: duplicate id "local" skipped',
    'connections[2]: passwords must not be stored in .ketrel/ — profile skipped',
    'connections[3]: id id: letters, digits, . _ - (max 64)',
    expect.stringMatching(/^connections\[4\]: profile .*sslCert/),
    'connections[5]: host is missing',
    expect.stringContaining('connections[6]: port '),
  ])
  for (const [text, problem] of [
    ['{', 'not valid JSON'],
    ['[]', 'must be an object'],
    ['{"version": 2}', 'has version 2; this build reads version 1'],
    ['{"version": 1}', '"connections" must be an array'],
  ] as const) {
    expect(parseConnectionsFile(text).problems).toEqual([expect.stringContaining(problem)])
  }
})

/**
 * Turns a thrown error into its text, so that one table can hold good and failing profiles. `env`
 * is declared further down, which works because this runs only inside tests.
 */
function summaryOrError(profile: WorkspaceProfile): string {
  try {
    return summarizeProfile(resolveProfile(profile, env))
  } catch (error) {
    return errorText(error)
  }
}

/**
 * `USER_NAME` holds text that looks like a variable. The first case below expects it back
 * unchanged, not as `db1`, since inserted values are not expanded again.
 */
const env = { DB_HOST: 'db1', EMPTY: '', USER_NAME: '${DB_HOST}' }

// `EMPTY` is set but empty: with `:-db2` it gives `db2`, while without a fallback it leaves only a
// space, which is trimmed to an empty host. A blank port means the engine's own, but `0` is
// refused.
test.each([
  [{ host: '${DB_HOST}', user: '${USER_NAME}', database: 'shop' }, '${DB_HOST}@db1:5432/shop'],
  [{ host: '${EMPTY:-db2}', port: '${PORT:-6000}' }, 'db2:6000'],
  [{ host: '$$DB_HOST $DB_HOST', port: ' ' }, '$DB_HOST $DB_HOST:5432'],
  [{ engine: 'redis', host: 'cache', database: '3' }, 'cache:6379'],
  [{ engine: 'sqlite', database: 'data/app.db' }, 'data/app.db'],
  [{ host: '${MISSING}' }, 'Environment variable MISSING is not set'],
  [{ host: ' ${EMPTY}' }, 'Profile "p": host is empty'],
  [{ host: 'db1', port: '0' }, 'Profile "p": port "0" is not a valid port'],
])('a profile takes what differs from the environment: %o', (fields, result) => {
  const profile = WorkspaceProfile.parse({ id: 'p', name: 'P', ...fields })
  expect(summaryOrError(profile)).toBe(result)
})

test('a query comes back as it was written, whatever its SQL begins with', () => {
  const variables = {
    since: { mode: 'date', value: '2024-01-01' },
    note: { mode: 'text', value: 'a "b"\n-- name: c\u2028d' },
    'not a name': { mode: 'raw', value: 'x' },
  } as const
  // The first line looks like a header line, yet has to stay SQL. Line ends come back as `\n`, and
  // the last one is dropped.
  const sql = '-- name: x\r\nSELECT 1\n\n  -- var y: {}\n'
  const text = serializeQueryFile({ name: 'Daily\nreport', connection: 'prod', variables, sql })
  const { since, note } = variables
  expect(parseQueryFile('ops/daily.sql', text)).toEqual({
    path: 'ops/daily.sql',
    name: 'Daily report',
    connection: 'prod',
    variables: { since, note },
    sql: '-- name: x\nSELECT 1\n\n  -- var y: {}',
  })

  // Without the `-- ketrel:query` line nothing is taken as a header: `-- name: x` stays in the SQL
  // and the name comes from the file.
  const plain = parseQueryFile('ops/Old.SQL', '\uFEFF-- name: x\r\nSELECT 2\n')
  expect(plain).toMatchObject({ name: 'Old', sql: '-- name: x\nSELECT 2' })
  // An empty name falls back to the file name, the unusable variable is dropped, and the unknown
  // `-- owner` line is where the SQL starts.
  const byHand = '-- ketrel:query\n--name:\n-- var a: {"mode":"json"}\n-- owner: x\nSELECT 3'
  expect(parseQueryFile('by-hand.sql', byHand)).toEqual({
    path: 'by-hand.sql',
    name: 'by-hand',
    variables: {},
    sql: '-- owner: x\nSELECT 3',
  })
})

test('a new query gets a name that every system takes', () => {
  const taken = ['ops/reports/daily-report.sql', 'query.sql', 'query-2.sql']
  const pathOf = (name: string, folder = '') =>
    newQueryPath(name, folder, (path) => taken.includes(path))
  // The `..` is left out rather than followed, so the folder is `ops/reports`. The plain name is
  // taken there, hence `-2`.
  expect(pathOf('Daily report', 'ops/../Reports')).toBe('ops/reports/daily-report-2.sql')
  expect(pathOf('!!!')).toBe('query-3.sql')
  expect(pathOf('Überprüfung Q3 / 2024')).toBe('uberprufung-q3-2024.sql')
  expect(pathOf('Выручка — май')).toBe('выручка-май.sql')
  expect(pathOf('हिन्दी रिपोर्ट')).toBe('हिन्दी-रिपोर्ट.sql')
  // Greek keeps its accents, while the Latin `Ü` above loses its dots. Decomposed input has to
  // come out composed.
  expect(pathOf('Έσοδα 月次'.normalize('NFD'))).toBe('έσοδα-月次.sql'.normalize('NFC'))
})
