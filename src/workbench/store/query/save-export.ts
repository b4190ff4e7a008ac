// Writes a result or a table to a file that the user chooses.

import type {
  ExportProgress,
  ExportSaveRequest,
  ExportSaveResult,
} from '../../../shared/exports/export-job'
import { ipc } from '../../base/ipc'
import type { SessionGet } from '../session/session'
import { takePrimary } from './primary-requests'

/** Notes that the session is busy with it: a cancel of what waits behind it would stop the export instead. */
export async function saveExport(
  get: SessionGet,
  request: ExportSaveRequest & { readonly jobId: string },
  onProgress?: (progress: ExportProgress) => void,
): Promise<ExportSaveResult> {
  let leavePrimary: (() => void) | undefined
  const unsubscribe = ketrelEvents.on('ketrel:export:progress', (progress) => {
    if (progress.jobId !== request.jobId) return
    if (!request.rows) leavePrimary ??= takePrimary(get, request.jobId)
    onProgress?.(progress)
  })
  try {
    return await ipc.export.save(request)
  } finally {
    unsubscribe()
    leavePrimary?.()
  }
}
