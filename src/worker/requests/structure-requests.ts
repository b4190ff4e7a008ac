// Changes of a database's structure, and files that are read into its tables; only on PostgreSQL.

import { cancelJob, type HandlerContext, type RequestHandlers } from '../request-handlers'

export function structureRequests(context: HandlerContext) {
  const { session, jobs, emit } = context

  return {
    applyDdl: async ({ kind, request }) => ({
      kind: 'ddlResult',
      result: await session.require('postgres', kind).applyDdl(request),
    }),

    importRun: async ({ kind, job }) => {
      const postgres = session.require('postgres', kind)
      const { jobId } = job
      const result = await jobs.runOnPrimary(jobId, () =>
        postgres.runImport(job, {
          isCancelled: () => jobs.isCancelled(jobId),
          onProgress: (progress) =>
            emit({
              kind: 'importProgress',
              id: 'import-progress',
              progress: { jobId, ...progress },
            }),
        }),
      )
      return { kind: 'importResult', result: { jobId, ...result } }
    },

    importCancel: ({ jobId }) => cancelJob(context, jobId),
  } satisfies RequestHandlers
}
