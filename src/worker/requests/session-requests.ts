// Connecting, and what is done on connections other than the open one.

import {
  cancelIsolatedRun,
  runIsolatedIntrospect,
  runIsolatedReadOnlyQuery,
  runIsolatedTestConnect,
} from '../isolated-runs'
import {
  cancelled,
  queryResult,
  type HandlerContext,
  type RequestHandlers,
} from '../request-handlers'

export function sessionRequests({ session, emit }: HandlerContext) {
  const tellEnd = (inTransaction: boolean) =>
    emit({ kind: 'sessionEnded', id: 'session-ended-event', inTransaction })
  const postgres = session.driver('postgres').connection
  postgres.onIdleEnd = tellEnd
  postgres.onSearchPath = (path) => emit({ kind: 'searchPath', id: 'search-path-event', path })
  session.driver('mysql').onIdleEnd = tellEnd
  session.driver('duckdb').onOpening = (percent) =>
    emit({ kind: 'openingProgress', id: 'opening-progress', percent })

  return {
    ping: async ({ message }) => ({ kind: 'ping', echo: message, timestamp: Date.now() }),

    connect: async ({ config, statementTimeoutMs }) => ({
      kind: 'connected',
      ...(await session.connect(config, statementTimeoutMs)),
    }),

    connectCancel: () => cancelled(Promise.resolve(session.cancelConnect())),

    disconnect: async () => {
      await session.disconnect()
      return { kind: 'disconnected' }
    },

    setStatementTimeout: async ({ timeoutMs }) => {
      await session.sql?.setStatementTimeout(timeoutMs)
      return { kind: 'statementTimeoutSet' }
    },

    testConnect: async ({ config, isKept }) => ({
      kind: 'connected',
      ...(await runIsolatedTestConnect(config, { isKept })),
    }),

    compareQuery: async ({ config, sql, ...options }) =>
      queryResult(await runIsolatedReadOnlyQuery(config, sql, options)),

    compareSchema: async ({ config, opts }) => ({
      kind: 'schemaInfo',
      info: await runIsolatedIntrospect(config, opts),
    }),

    compareCancel: ({ runId }) => cancelled(cancelIsolatedRun(runId)),
  } satisfies RequestHandlers
}
