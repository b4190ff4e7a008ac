// The OpenSearch screens' requests.

import { packHits } from '../../shared/opensearch/open-hits'
import { assertOsSingleIndexName } from '../../shared/opensearch/single-index-name'
import type { HandlerContext, RequestHandlers } from '../request-handlers'

export function opensearchRequests({ session }: HandlerContext) {
  return {
    osOverview: async ({ kind }) => ({
      kind: 'osOverview',
      info: await session.require('opensearch', kind).overview(),
    }),

    osMapping: async ({ kind, index }) => ({
      kind: 'osMapping',
      root: await session.require('opensearch', kind).mapping(index),
    }),

    osSearch: async ({ kind, ...request }) => ({
      kind: 'osSearch',
      result: packHits(await session.require('opensearch', kind).search(request)),
    }),

    osSql: async ({ kind, ...request }) => ({
      kind: 'osSql',
      result: await session.require('opensearch', kind).sql(request),
    }),

    osRequest: async ({ kind, ...request }) => ({
      kind: 'osResponse',
      response: await session.require('opensearch', kind).request(request),
    }),

    osCancel: async ({ kind, requestId }) => {
      if (session.engine === 'opensearch') {
        await session.require('opensearch', kind).cancel(requestId)
      }
      return { kind: 'cancelled' }
    },

    osAliases: async ({ kind }) => ({
      kind: 'osAliases',
      aliases: await session.require('opensearch', kind).aliases(),
    }),

    osIlm: async ({ kind }) => ({
      kind: 'osIlm',
      policies: await session.require('opensearch', kind).ilm(),
    }),

    osFieldStats: async ({ kind, ...request }) => ({
      kind: 'osFieldStats',
      stats: await session.require('opensearch', kind).fieldStats(request),
    }),

    osCreateIndex: async ({ kind, name, body }) => {
      const driver = session.require('opensearch', kind)
      assertOsSingleIndexName(name)
      return { kind: 'osCreateIndex', ...(await driver.createIndex(name, body)) }
    },

    osDeleteIndex: async ({ kind, name }) => {
      const driver = session.require('opensearch', kind)
      assertOsSingleIndexName(name)
      return { kind: 'osDeleteIndex', ...(await driver.deleteIndex(name)) }
    },
  } satisfies RequestHandlers
}
