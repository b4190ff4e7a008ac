// The Redis screens: their reads, and the writes that a read-only connection refuses.

import type { AppContext } from '../app-context'
import {
  assertRedisCommandAllowed,
  assertRedisWritable,
  clampAnalyzeSample,
  optDb,
  parseRedisBulkDeleteArgs,
  parseRedisCommandArgs,
  parseRedisGetKeyArgs,
  parseRedisKeyArgs,
  parseRedisPatternDeleteArgs,
  parseRedisScanArgs,
  parseRedisSetTtlArgs,
  parseRedisWriteArgs,
} from './redis-args'
import type { Handlers } from './register-handlers'
import { obj, optCount, optText } from './sent-fields'

const MOST_SLOWLOG_ENTRIES = 500

/**
 * Each handler turns what was sent into a request, checks it where it can write, and unwraps the
 * worker's reply. The second argument of callWorker names the kind of reply expected; several
 * writes share 'redisAck'.
 */
export function redisHandlers({ session }: AppContext) {
  return {
    'ketrel:redis:overview': async () =>
      (await session.callWorker({ kind: 'redisOverview' }, 'redisOverview')).info,
    'ketrel:redis:scan': async (_sender, sent) => {
      const request = { kind: 'redisScan', ...parseRedisScanArgs(sent) } as const
      return (await session.callWorker(request, 'redisScan')).result
    },
    'ketrel:redis:getKey': async (_sender, sent) => {
      const request = { kind: 'redisGetKey', ...parseRedisGetKeyArgs(sent) } as const
      return (await session.callWorker(request, 'redisKey')).result
    },
    'ketrel:redis:analyze': async (_sender, sent) => {
      const { sampleCap, match, db } = obj(sent)
      // Wrong values do not fail the analysis: the sample falls back to its default, and a bad
      // database number is left out.
      const sample = {
        sampleCap: clampAnalyzeSample(sampleCap),
        match: optText(match),
        db: optDb(db),
      }
      return (await session.callWorker({ kind: 'redisAnalyze', ...sample }, 'redisAnalyze')).result
    },
    'ketrel:redis:slowlog': async (_sender, wanted) => {
      // 64 entries if the page names no usable number.
      const limit = optCount(wanted, MOST_SLOWLOG_ENTRIES) ?? 64
      return (await session.callWorker({ kind: 'redisSlowlog', limit }, 'redisSlowlog')).entries
    },

    'ketrel:redis:command': async (_sender, sent) => {
      const command = parseRedisCommandArgs(sent)
      // Runs on the converted parts, the same ones that go to the worker. Reads pass on a
      // read-only connection, so the command decides and not the handler.
      assertRedisCommandAllowed(command.parts, session.isReadOnly)
      return (await session.callWorker({ kind: 'redisCommand', ...command }, 'redisCommand')).result
    },
    'ketrel:redis:deleteKey': async (_sender, sent) => {
      const request = { kind: 'redisDeleteKey', ...parseRedisKeyArgs(sent) } as const
      // Comes after parsing, so a malformed request gets its own error even on a read-only
      // connection, and before the call, so nothing is sent when refused.
      assertRedisWritable(session.isReadOnly, 'delete')
      await session.callWorker(request, 'redisAck')
    },
    'ketrel:redis:setTtl': async (_sender, sent) => {
      const request = { kind: 'redisSetTtl', ...parseRedisSetTtlArgs(sent) } as const
      assertRedisWritable(session.isReadOnly, 'set TTL')
      await session.callWorker(request, 'redisAck')
    },
    'ketrel:redis:write': async (_sender, sent) => {
      // The operation has a kind of its own, but it is nested under op and so does not replace the
      // kind of the request.
      const request = { kind: 'redisWrite', ...parseRedisWriteArgs(sent) } as const
      assertRedisWritable(session.isReadOnly, 'write')
      // The only acknowledgement here of which a part is passed on: the page learns about a
      // conflict from it.
      return (await session.callWorker(request, 'redisAck')).conflict
    },
    'ketrel:redis:bulkDelete': async (_sender, sent) => {
      const request = { kind: 'redisBulkDelete', ...parseRedisBulkDeleteArgs(sent) } as const
      assertRedisWritable(session.isReadOnly, 'delete')
      // An empty list needs no round trip and gets an answer of the usual form. It stands after
      // the check, so a read-only connection refuses even an empty deletion.
      if (request.keys.length === 0) return { deleted: [], failed: [] }
      return (await session.callWorker(request, 'redisBulkDelete')).result
    },
    'ketrel:redis:deleteByPattern': async (_sender, sent) => {
      const request = {
        kind: 'redisDeleteByPattern',
        ...parseRedisPatternDeleteArgs(sent),
      } as const
      // Counting the matches changes nothing, so a dry run is allowed on a read-only connection.
      if (!request.dryRun) assertRedisWritable(session.isReadOnly, 'delete')
      return (await session.callWorker(request, 'redisPatternDelete')).result
    },
    'ketrel:redis:cancel': async () => {
      await session.callWorker({ kind: 'redisCancel' }, 'redisAck')
    },

    'ketrel:redis:subscribe': (_sender, sent) => changeSubscription('redisSubscribe', sent),
    'ketrel:redis:unsubscribe': (_sender, sent) => changeSubscription('redisUnsubscribe', sent),
  } satisfies Handlers

  // Both directions take the same fields, so a subscription is ended with the channel and pattern
  // flag it was made with. No read-only check applies, as listening changes no keys.
  async function changeSubscription(kind: 'redisSubscribe' | 'redisUnsubscribe', sent: unknown) {
    const { channel: sentChannel, pattern } = obj(sent)
    const channel = optText(sentChannel)
    // An empty name is refused too, before anything reaches the worker.
    if (!channel) throw new Error('channel required')
    // Only a real true makes the channel a pattern; 'true' as text names a plain channel.
    await session.callWorker({ kind, channel, pattern: pattern === true }, 'redisAck')
  }
}
