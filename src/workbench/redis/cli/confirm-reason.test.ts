/*
 * Sends typed commands through the classifier and on to confirmReason, and looks for a few words
 * of the reason, or null where the command may run at once.
 */
import { expect, test } from 'vitest'
import { classifyRedisCommand } from '../../../shared/redis/classify-redis-command'
import { confirmReason, type ConfirmRules } from './confirm-reason'

/**
 * Under these rules a plain write needs no answer, so a reason comes from the command's own risk.
 */
const relaxed: ConfirmRules = { prod: false, safeMode: 'off' }

test.each([
  ['SET a 1', relaxed, null],
  ['SET a 1', { ...relaxed, prod: true }, 'tagged production'],
  ['SET a 1', { ...relaxed, safeMode: 'confirm-writes' }, 'every write'],
  ['GET a', { prod: true, safeMode: 'confirm-writes' }, null],
  ['GET a', { ...relaxed, safeMode: 'confirm-all' }, 'every command'],
  ['KEYS *', relaxed, 'Prefer SCAN'],
  ['FLUSHALL', relaxed, 'every'],
  ['SELECT 3', { prod: true, safeMode: 'confirm-all' }, null],
] as const)('%s %o', (line, rules, words) => {
  const reason = confirmReason(classifyRedisCommand(line.split(' ')), rules)
  if (words === null) expect(reason).toBeNull()
  else expect(reason).toContain(words)
})
