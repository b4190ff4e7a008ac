// The OpenSearch screens: searches, SQL, raw requests, and creating or deleting one index.

import { assertOsSingleIndexName } from '../../shared/opensearch/single-index-name'
import type { AppContext } from '../app-context'
import {
  assertOsWritable,
  optId,
  optTimeout,
  parseOsRequestArgs,
  parseOsSearchArgs,
  parseOsSqlArgs,
} from './opensearch-args'
import type { Handlers } from './register-handlers'
import { obj, optText, requiredText } from './sent-fields'

/**
 * Each handler builds a request, lets the worker answer it and unwraps one part of the reply. The
 * read-only state is read from the session at every call and not kept here, so it is that of the
 * moment.
 */
export function opensearchHandlers({ session }: AppContext) {
  return {
    'ketrel:os:overview': async () =>
      (await session.callWorker({ kind: 'osOverview' }, 'osOverview')).info,
    'ketrel:os:mapping': async (_sender, sent) => {
      const index = requiredText(sent, 'index must be a string')
      return (await session.callWorker({ kind: 'osMapping', index }, 'osMapping')).root
    },
    'ketrel:os:search': async (_sender, sent) => {
      // The kind stands before the spread, so a parser must not return a field of that name; it
      // would replace the kind.
      const request = { kind: 'osSearch', ...parseOsSearchArgs(sent) } as const
      return (await session.callWorker(request, 'osSearch')).result
    },
    'ketrel:os:sql': async (_sender, sent) => {
      // The parser throws while the request is still being built, so a refused statement never
      // reaches the worker.
      const request = { kind: 'osSql', ...parseOsSqlArgs(sent, session.isReadOnly) } as const
      return (await session.callWorker(request, 'osSql')).result
    },
    'ketrel:os:request': async (_sender, sent) => {
      const request = {
        kind: 'osRequest',
        ...parseOsRequestArgs(sent, session.isReadOnly),
      } as const
      return (await session.callWorker(request, 'osResponse')).response
    },
    'ketrel:os:cancel': async (_sender, sent) => {
      // Cancelling needs the id with which the request was sent; without one nothing goes to the
      // worker.
      const requestId = optText(sent)
      if (!requestId) throw new Error('requestId required')
      await session.callWorker({ kind: 'osCancel', requestId }, 'cancelled')
    },
    'ketrel:os:aliases': async () =>
      (await session.callWorker({ kind: 'osAliases' }, 'osAliases')).aliases,
    'ketrel:os:ilm': async () => (await session.callWorker({ kind: 'osIlm' }, 'osIlm')).policies,
    'ketrel:os:fieldStats': async (_sender, sent) => {
      const { index: sentIndex, fields, queryString, query, requestId, timeoutMs } = obj(sent)
      const index = optText(sentIndex)
      if (!index) throw new Error('index required')
      // An empty list is refused as well as a missing one, and so is a single field sent as bare
      // text.
      if (!Array.isArray(fields) || fields.length === 0) throw new Error('fields required')
      // Field names are made text one by one, so a 7 in the list is sent as '7'. The id and the
      // timeout follow the same rules as for a search: wrong ones are left out and do not fail the
      // request.
      const request = {
        kind: 'osFieldStats',
        index,
        fields: fields.map(String),
        queryString: optText(queryString),
        query: optText(query),
        requestId: optId(requestId),
        timeoutMs: optTimeout(timeoutMs),
      } as const
      return (await session.callWorker(request, 'osFieldStats')).stats
    },

    'ketrel:os:createIndex': async (_sender, sent) => {
      const { name: sentName, body } = obj(sent)
      // The name is checked before the request exists, so a refusal leaves the cluster untouched.
      const name = indexName(sentName)
      const request = { kind: 'osCreateIndex', name, body: optText(body) } as const
      const { acknowledged, index } = await session.callWorker(request, 'osCreateIndex')
      return { acknowledged, index }
    },
    'ketrel:os:deleteIndex': async (_sender, sent) => {
      // Here the page sends the bare name, not an object with options.
      const request = { kind: 'osDeleteIndex', name: indexName(sent) } as const
      const { acknowledged } = await session.callWorker(request, 'osDeleteIndex')
      return { acknowledged }
    },
  } satisfies Handlers

  // Creating and deleting share these checks, and their order decides the message: on a read-only
  // connection an empty name is reported as missing, while every other name gets the read-only
  // refusal, even one that assertOsSingleIndexName would reject.
  function indexName(sent: unknown): string {
    const name = optText(sent)
    if (!name) throw new Error('index name required')
    assertOsWritable(session.isReadOnly)
    assertOsSingleIndexName(name)
    return name
  }
}
