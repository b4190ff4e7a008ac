// Changes of a database's structure, and files that are read into its tables; only on PostgreSQL.

import { cancelled, type HandlerContext, type RequestHandlers } from '../request-handlers'

export function structureRequests({ session, jobs, emit }: HandlerContext) {
  let importingJob: string | undefined // the import that now runs on the primary session

  return {
    applyDdl: async ({ kind, request }) => ({
      kind: 'ddlResult',
      result: await session.require('postgres', kind).applyDdl(request),
    }),

    importRun: async ({ kind, job }) => {
      const postgres = session.require('postgres', kind)
      const { jobId } = job
      importingJob = jobId
      try {
        const result = await postgres.runImport(job, {
          isCancelled: () => jobs.isCancelled(jobId),
          onProgress: (progress) =>
            emit({
              kind: 'importProgress',
              id: 'import-progress',
              progress: { jobId, ...progress },
            }),
        })
        return { kind: 'importResult', result: { jobId, ...result } }
      } finally {
        importingJob = undefined
      }
    },

    importCancel: async ({ jobId }) => {
      jobs.cancel(jobId)
      // Any other statement on the primary session belongs to the user.
      const isRunning = importingJob === jobId
      return cancelled(
        isRunning ? session.sql?.cancelQuery() : session.sql && Promise.resolve(false),
      )
    },
  } satisfies RequestHandlers
}
