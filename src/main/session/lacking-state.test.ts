import { expect, test } from 'vitest'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { assertNothingLacks, noteHiddenUses } from './lacking-state'
import { SessionSettings } from './session-settings'

test('when a busy server does not say what its routines use, the next statement waits for the user', async () => {
  const before = new SessionSettings('mysql')
  const query = (sql: string) => ({ kind: 'query', sql }) as const
  const answer = { kind: 'queryResult', result: { txnState: 'none' } } as WorkerReply
  before.noteAnswer(query('SELECT max(price) INTO @p FROM acc'), answer)
  const after = new SessionSettings('mysql', before)
  const ask = async () => {
    const message = 'Query execution was interrupted (max_statement_time exceeded)'
    throw Object.assign(new Error(message), { errno: 1969, sqlstate: '70100' })
  }
  await noteHiddenUses(after, before.lasting, new Map(), 'mysql', ask)
  const call = () => assertNothingLacks(after, query('CALL raise_prices()'), ask)
  await expect(call()).rejects.toThrow('SELECT max(price) INTO @p FROM acc')
  await call()
})
