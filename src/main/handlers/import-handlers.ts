// Reading a file into a table: the user picks it here, sees a preview, and the worker does the rest.

import { files } from '../../desktop/files/in-file-process'
import { baseName, formatFromPath } from '../../shared/data-files/data-file-kind'
import { errorWithLoss } from '../../shared/errors/loss'
import { IMPORT_UNANSWERED, mayHaveCommitted } from '../../shared/errors/may-have-committed'
import {
  ImportJobSpec,
  ImportPreviewRequest,
  type ImportResult,
} from '../../shared/imports/import-job'
import type { AppContext } from '../app-context'
import { buildImportPreview } from '../imports/build-import-preview'
import { allowImportPath, assertPicked } from '../imports/import-files'
import { readHead } from '../imports/read-head'
import type { Handlers } from './register-handlers'
import { READ_ONLY_MESSAGE } from './structure-handlers'
import { validated } from './validated'

const PREVIEW_SAMPLE_BYTES = 512 * 1_024

const FILES = [
  { name: 'Data files', extensions: ['csv', 'tsv', 'txt', 'json', 'ndjson', 'jsonl', 'sql'] },
  { name: 'All files', extensions: ['*'] },
]

export function importHandlers({ session, audit, shell, settings }: AppContext) {
  return {
    'ketrel:import:pickFile': async () => {
      const question = { title: 'Import into table', kind: 'file', filters: FILES } as const
      const [path] = await shell.dialogs.chooseOpen(question)
      if (path === undefined) return null
      const { size } = await files.stat(path)
      await allowImportPath(path)
      return { path, name: baseName(path), size, format: formatFromPath(path) ?? null }
    },

    'ketrel:import:preview': async (_sender, sent) => {
      const request = validated(ImportPreviewRequest, sent)
      await assertPicked(request.path)
      const head = await readHead(request.path, PREVIEW_SAMPLE_BYTES)
      const isCut = head.size > PREVIEW_SAMPLE_BYTES
      return buildImportPreview(request, head, isCut, settings.read().csvExport)
    },

    'ketrel:import:run': async (_sender, sent) => {
      const job = validated(ImportJobSpec, sent)
      await assertPicked(job.filePath) // first, since another connection may be opened while a drive is slow
      const origin = await session.origin()
      if (session.isReadOnly) throw new Error(READ_ONLY_MESSAGE)
      const ts = Date.now()
      const { format, filePath, schema, table } = job
      const record = (error: string | undefined, affectedRows?: number) => {
        const sql = `IMPORT ${format.toUpperCase()} ${baseName(filePath)} INTO ${schema}.${table}`
        const times = { durationMs: Date.now() - ts, ts }
        const statement = { sql, source: 'import', error, affectedRows, ...times } as const
        audit.recordAuditStatements(origin, [statement])
      }
      try {
        const { result } = await session.callWorker({ kind: 'importRun', job }, 'importResult')
        record(failureOf(result), result.rowsImported)
        return result
      } catch (error) {
        if (!mayHaveCommitted(error)) throw error
        record(IMPORT_UNANSWERED) // it may have changed the table
        throw errorWithLoss(IMPORT_UNANSWERED, 'maybe-applied', { cause: error })
      }
    },
    'ketrel:import:cancel': async (_sender, jobId) => {
      if (!jobId || typeof jobId !== 'string') return
      await session.callWorker({ kind: 'importCancel', jobId }, 'cancelled')
    },
  } satisfies Handlers
}

function failureOf({ ok, error, cancelled }: ImportResult): string | undefined {
  if (ok) return undefined
  return error?.message ?? (cancelled ? 'cancelled' : 'import failed')
}
