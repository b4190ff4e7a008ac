// Exports to a file: rows that came along, or all that a query returns.

import { dialectFor } from '../../shared/engines/sql-dialect'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import {
  ExportCancelledError,
  writeExportFromQueryStream,
  writeExportRows,
  type ExportTarget,
  type Written,
} from '../export-file'
import { cancelled, type HandlerContext, type RequestHandlers } from '../request-handlers'

type ExportRequest = WorkerRequestOf<'exportRows' | 'exportQuery'>

export function exportRequests({ session, jobs, emit }: HandlerContext) {
  let readingJob: string | undefined // the export whose query now runs on the primary session

  async function runExport(
    { jobId, filePath, format, csv, targetTable }: ExportRequest,
    write: (target: ExportTarget) => Promise<Written>,
  ) {
    const isCancelled = () => jobs.isCancelled(jobId)
    if (isCancelled()) throw new ExportCancelledError()
    try {
      const written = await write({
        filePath,
        format,
        csv,
        targetTable,
        dialect: dialectFor(session.engine),
        isCancelled,
        onProgress: (progress) => {
          if (jobId === undefined) return
          emit({
            kind: 'exportProgress',
            id: 'export-progress',
            progress: { jobId, ...progress },
          })
        },
      })
      return { kind: 'exportDone' as const, filePath, ...written }
    } catch (error) {
      throw isCancelled() ? new ExportCancelledError() : error
    }
  }

  return {
    exportRows: async (request) => {
      session.requireSql(request.kind)
      return runExport(request, (target) => writeExportRows(target, request.columns, request.rows))
    },

    exportQuery: async (request) => {
      const { kind, jobId, sql, params } = request
      const driver = session.requireSql(kind)
      readingJob = jobId
      try {
        return await runExport(request, (target) =>
          writeExportFromQueryStream(target, driver.streamQueryForExport(sql, params)),
        )
      } finally {
        readingJob = undefined
      }
    },

    exportCancel: async ({ jobId }) => {
      jobs.cancel(jobId)
      // Any other statement on the primary session belongs to the user.
      const isReading = readingJob === jobId
      return cancelled(
        isReading ? session.sql?.cancelQuery() : session.sql && Promise.resolve(false),
      )
    },
  } satisfies RequestHandlers
}
