import { expect, test } from 'vitest'
import { startHandlers } from '../../../tests/support/handlers'
import { createPostgresDatabase } from '../../../tests/support/servers'
import { postgresConfig } from '../../../tests/support/worker'

test('nobody ends sessions or notifies listeners over a read-only connection', async () => {
  const database = await createPostgresDatabase('postgres18')
  const { ask } = await startHandlers()
  await ask('ketrel:conn:connect', { ...postgresConfig('postgres18', database), readOnly: true })
  for (const mode of ['terminate', 'cancel']) {
    const sql = `SELECT pg_${mode}_backend(pg_backend_pid())`
    const change = { sql, params: undefined, isChange: true }
    await expect(ask('ketrel:query:sideband', change)).rejects.toThrow('read-only')
  }
  const notification = { channel: 'orders', payload: 'hello' }
  await expect(ask('ketrel:pg:notify', notification)).rejects.toThrow('Read-only connection')
})
