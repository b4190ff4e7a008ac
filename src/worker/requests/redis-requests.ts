// The Redis screens' requests, and the messages of the channels that they listen to.

import { printReply } from '../redis/print-reply'
import type { HandlerContext, RequestHandlers } from '../request-handlers'

export function redisRequests({ session, emit }: HandlerContext) {
  session
    .driver('redis')
    .setPubsubListener((message) => emit({ kind: 'redisPubsub', id: 'pubsub-event', message }))

  return {
    redisOverview: async ({ kind }) => ({
      kind: 'redisOverview',
      info: await session.require('redis', kind).overview(),
    }),

    redisScan: async ({ kind, ...request }) => ({
      kind: 'redisScan',
      result: await session.require('redis', kind).scan(request),
    }),

    redisGetKey: async ({ kind, key, opts }) => ({
      kind: 'redisKey',
      result: await session.require('redis', kind).getKey(key, opts),
    }),

    redisAnalyze: async ({ kind, ...request }) => ({
      kind: 'redisAnalyze',
      result: await session.require('redis', kind).analyze(request),
    }),

    redisSlowlog: async ({ kind, limit }) => ({
      kind: 'redisSlowlog',
      entries: await session.require('redis', kind).slowlog(limit),
    }),

    redisCommand: async ({ kind, parts, db, asText }) => {
      const result = await session.require('redis', kind).command(parts, db)
      return { kind, result: asText ? printReply(result) : result }
    },

    redisWrite: async ({ kind, op, db }) => {
      const conflict = await session.require('redis', kind).write(op, db)
      return { kind: 'redisAck', ...(conflict && { conflict }) }
    },

    redisSetTtl: async ({ kind, ...request }) => {
      await session.require('redis', kind).setTtl(request)
      return { kind: 'redisAck' }
    },

    redisDeleteKey: async ({ kind, key, db }) => {
      await session.require('redis', kind).deleteKey(key, db)
      return { kind: 'redisAck' }
    },

    redisBulkDelete: async ({ kind, keys, db }) => ({
      kind: 'redisBulkDelete',
      result: await session.require('redis', kind).deleteKeys(keys, db),
    }),

    redisDeleteByPattern: async ({ kind, ...request }) => ({
      kind: 'redisPatternDelete',
      result: await session.require('redis', kind).deleteByPattern(request),
    }),

    redisCancel: async ({ kind }) => {
      session.require('redis', kind).cancel()
      return { kind: 'redisAck' }
    },

    redisSubscribe: async ({ kind, channel, pattern }) => {
      await session.require('redis', kind).subscribe(channel, pattern)
      return { kind: 'redisAck' }
    },

    redisUnsubscribe: async ({ kind, channel, pattern }) => {
      await session.require('redis', kind).unsubscribe(channel, pattern)
      return { kind: 'redisAck' }
    },
  } satisfies RequestHandlers
}
