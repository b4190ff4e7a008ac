// Changes that wait for the user's decision; only PostgreSQL has them.

import type { HandlerContext, RequestHandlers } from '../request-handlers'

export function safeRunRequests({ session }: HandlerContext) {
  return {
    safeRunStart: async ({ kind, id, ...request }) => ({
      kind: 'safeRunReport',
      report: await session.require('postgres', kind).safeRuns.start(id, request),
    }),

    safeRunFinish: async ({ kind, runId, action }) => ({
      kind: 'safeRunDone',
      outcome: await session.require('postgres', kind).safeRuns.finish(runId, action),
    }),

    safeRunUndoLast: async ({ kind, runId }) => ({
      kind: 'safeRunUndone',
      result: await session.require('postgres', kind).safeRuns.undoLast(runId),
    }),
  } satisfies RequestHandlers
}
