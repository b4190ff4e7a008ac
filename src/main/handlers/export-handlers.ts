// Writes a result to a file that the user chooses: the rows that the page holds, or all that the statement
// returns.

import { files } from '../../desktop/files/in-file-process'
import { hasCode } from '../../shared/errors/error-code'
import { lossOf } from '../../shared/errors/loss'
import { ExportSaveRequest } from '../../shared/exports/export-job'
import { looksLikeWriteSql } from '../../shared/sql/looks-like-write-sql'
import { isSingleSqlStatement } from '../../shared/sql/split-statements'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const CUT_OFF = 'The connection was lost before the file was complete. Export again.'

export function exportHandlers({ session, settings, shell }: AppContext) {
  const underWay = new Set<string>() // the files that are being written
  return {
    'ketrel:export:save': async (_sender, sent) => {
      const wanted = validated(ExportSaveRequest, sent)
      const { format, defaultPath, columns, rows, sql, params, jobId } = wanted
      const { targetTable, insertRules, isOfTable } = wanted
      const { connectionId, engine } = (await session.origin()) ?? {}
      const isRead = sql && isSingleSqlStatement(sql, engine) && !looksLikeWriteSql(sql, engine)
      if (!rows && !isRead) throw new Error('Full export needs a single read-only query.')

      const hasEnding = defaultPath.toLowerCase().endsWith(`.${format}`)
      const filePath = await shell.dialogs.chooseSave({
        suggestedPath: hasEnding ? defaultPath : `${defaultPath}.${format}`,
        filters: [{ name: format.toUpperCase(), extensions: [format] }],
      })
      if (filePath === undefined) return { ok: false, canceled: true }
      // Fails when its drive doesn't answer, for which the worker would wait.
      const path = await files.canonicalPath(filePath)
      // The dialog may have been open for long, and the rows must come from where the query was asked.
      if (!rows && (await session.origin())?.connectionId !== connectionId) {
        throw new Error(
          'The connection was changed meanwhile. Open the query there and export again.',
        )
      }

      // It has its name only once it is complete, so the dialog has not asked whether to replace it.
      if (underWay.has(path)) throw new Error('Another export is still being written to this file.')

      const csv = format === 'csv' ? settings.read().csvExport : undefined
      const target = { format, filePath, targetTable, insertRules, csv, jobId }
      const request = rows
        ? ({ kind: 'exportRows', ...target, columns, rows } as const)
        : ({ kind: 'exportQuery', ...target, sql: sql!, params, isOfTable } as const)
      underWay.add(path)
      try {
        const written = await session.callWorker(request, 'exportDone')
        const { rowCount, bytesWritten } = written
        return { ok: true, filePath: written.filePath, rowCount, bytesWritten }
      } catch (failure) {
        if (hasCode(failure, 'JOB_CANCELLED')) return { ok: false, canceled: true }
        // An export only reads, so nobody has to look what became of the data.
        throw lossOf(failure) ? new Error(CUT_OFF, { cause: failure }) : failure
      } finally {
        underWay.delete(path)
      }
    },
    'ketrel:export:cancel': async (_sender, jobId) => {
      if (!jobId || typeof jobId !== 'string') return
      await session.callWorker({ kind: 'exportCancel', jobId }, 'cancelled')
    },
  } satisfies Handlers
}
