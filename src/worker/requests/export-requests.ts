// Exports to a file: rows that came along, or all that a query returns.

import { dialectFor } from '../../shared/engines/sql-dialect'
import { DEFAULT_CSV_OPTIONS } from '../../shared/exports/csv-text'
import type { WorkerRequestOf } from '../../shared/protocol/worker-request'
import {
  ExportCancelledError,
  writeExportFromQueryStream,
  writeExportRows,
  type ExportTarget,
  type Written,
} from '../export-file'
import { cancelJob, type HandlerContext, type RequestHandlers } from '../request-handlers'

type ExportRequest = WorkerRequestOf<'exportRows' | 'exportQuery'>

export function exportRequests(context: HandlerContext) {
  const { session, jobs, emit } = context

  function report(jobId: string | undefined, written: Written): void {
    if (jobId === undefined) return
    emit({ kind: 'exportProgress', id: 'export-progress', progress: { jobId, ...written } })
  }

  async function runExport(
    { jobId, filePath, format, csv, targetTable, insertRules }: ExportRequest,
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
        insertRules,
        dialect: dialectFor(session.engine),
        isCancelled,
        onProgress: (written) => report(jobId, written),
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
      const { kind, jobId, sql, params, isOfTable, format, csv = DEFAULT_CSV_OPTIONS } = request
      const csvLines = format === 'csv' ? csv : undefined
      const driver = session.requireSql(kind)
      report(jobId, { rowCount: 0, bytesWritten: 0 }) // shows that the export has begun
      return jobs.runOnPrimary(jobId, () =>
        runExport(request, (target) =>
          writeExportFromQueryStream(
            target,
            driver.streamQueryForExport(sql, params, csvLines, isOfTable),
          ),
        ),
      )
    },

    exportCancel: ({ jobId }) => cancelJob(context, jobId),
  } satisfies RequestHandlers
}
