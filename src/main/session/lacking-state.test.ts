/*
 * Checks that a statement is held back once when nobody could find out what the routines of a
 * server use. `sessionAfter` builds a session that has lost what one statement had set, and looks
 * for hidden uses through a fake `ask`. The first statement after that must be refused with the
 * lost statement in its message, and the second must pass.
 */
import { expect, test } from 'vitest'
import { errorWithCode } from '../../shared/errors/error-code'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import type { Ask } from './routine-texts'
import { assertNothingLacks } from './lacking-state'
import { noteHiddenUses } from './note-hidden-uses'
import { SessionSettings } from './session-settings'

const query = (sql: string) => ({ kind: 'query', sql }) as const

async function sessionAfter(sql: string, ask: Ask) {
  const before = new SessionSettings('mysql')
  const answer = { kind: 'queryResult', result: { txnState: 'none' } } as WorkerReply
  before.noteAnswer(query(sql), answer)
  const after = new SessionSettings('mysql', before)
  // Everything the old session kept is marked as lacking first, as `noteHiddenUses` follows only
  // tables that are marked so.
  for (const setting of before.lasting) after.noteLacking(setting)
  await noteHiddenUses(after, before.lasting, new Map(), 'mysql', ask)
  return after
}

test('when a busy server does not say what its routines use, the next statement waits for the user', async () => {
  const ask = async () => {
    throw errorWithCode('STATEMENT_TIMED_OUT', 'canceling statement due to statement timeout')
  }
  const after = await sessionAfter('SELECT max(price) INTO @p FROM acc', ask)
  const call = () => assertNothingLacks(after, query('CALL raise_prices()'), ask)
  await expect(call()).rejects.toThrow('SELECT max(price) INTO @p FROM acc')
  await call()
})

test.each([
  ['long chains', (asked: number) => [`p${asked}`]],
  ['very many', () => Array.from({ length: 5_000 }, (_, index) => `p${index}`)],
])('nobody waits until %s of routines are followed to their end', async (_, callers) => {
  // One new caller per answer runs into the limit of levels in `routesTo`, and 5,000 at once run
  // into its limit for one level.
  let asked = 0
  const ask = async (_sql: string, names: unknown[] = []) => {
    // Each body changes and calls every name it was asked about, so each answer leads on to
    // another question.
    const body = names.map((name) => `delete from ${String(name)}; call ${String(name)}()`).join()
    return callers(++asked).map((name) => [name, body, 'routine', 'shop'])
  }
  const after = await sessionAfter('CREATE TEMPORARY TABLE goods (a int)', ask)
  expect(asked).toBeLessThan(50)
  const call = () => assertNothingLacks(after, query('CALL anything()'), ask)
  await expect(call()).rejects.toThrow('CREATE TEMPORARY TABLE goods')
  await call()
})
