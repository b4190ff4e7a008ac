import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { runOnPostgres, servers } from '../../../../tests/support/servers'
import { scramVerifier } from './scram-verifier'

const role = `scram_${crypto.randomUUID().slice(0, 8)}`
const { host, port } = servers.postgres15
const onServer = (sql: string) => runOnPostgres('postgres15', 'postgres', sql)
beforeAll(() => onServer(`CREATE ROLE ${role} LOGIN`))
afterAll(() => onServer(`DROP ROLE ${role}`))

// Clients change the letters of some passwords before they hash them.
test.each(["it's \\ plain", 'ﬁ ½ é', 'a\u00a0b\u00ad', '🏖️ ½'])('%s logs in', async (password) => {
  await onServer(`ALTER ROLE ${role} PASSWORD '${await scramVerifier(password)}'`)
  const args = [`--host=${host}`, `--port=${port}`, `--username=${role}`, 'postgres', '-Atc']
  const env = { ...process.env, PGPASSWORD: password }
  expect(execFileSync('psql', [...args, 'SELECT current_user'], { env, encoding: 'utf8' })).toBe(
    `${role}\n`,
  )
})
