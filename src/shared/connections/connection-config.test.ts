import { expect, test } from 'vitest'
import { ConnectionConfig } from './connection-config'

const least = { id: '', name: 'a', host: 'db', port: 5432, password: '' }

test('the five required fields describe a plain PostgreSQL connection', () => {
  expect(ConnectionConfig.parse({ ...least, tag: 'prod', tls: {}, duckdb: {} })).toEqual({
    ...least,
    engine: 'postgres',
    database: '',
    user: '',
    ssl: false,
    readOnly: false,
    tls: { mode: 'verify-full' },
    duckdb: { files: [] },
  })
})

const attach = { alias: 'a', host: 'db', port: 1, database: '', user: '', password: '' }

test.each<[string, object]>([
  ['port', { port: 0 }],
  ['port', { port: '5432' }],
  ['host', { host: '' }],
  ['password', { password: undefined }],
  ['tls.mode', { tls: { mode: 'none' } }],
  ['duckdb.files', { duckdb: { files: Array(65).fill('a.csv') } }],
  ['duckdb.files.0', { duckdb: { files: [''] } }],
  ['duckdb.attach.0.sslmode', { duckdb: { attach: [{ ...attach, sslmode: 'insecure' }] } }],
])('a wrong %s is refused: %o', (path, wrong) => {
  const { error } = ConnectionConfig.safeParse({ ...least, ...wrong })
  expect(error?.issues[0]?.path.join('.')).toBe(path)
})
