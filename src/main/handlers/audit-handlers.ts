// The audit log as the user reads it, checks it and takes it along.

import { AuditExportRequest, AuditListOpts } from '../../shared/audit/audit-log'
import type { AppContext } from '../app-context'
import type { AuditLog } from '../store/store'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

const RETENTION_EVERY_MS = 6 * 60 * 60 * 1_000

export function auditHandlers({ shell, audit }: AppContext) {
  return {
    'ketrel:audit:list': (_sender, options) =>
      audit.listAudit(validated(AuditListOpts, options ?? {})),
    'ketrel:audit:verify': () => audit.verifyAudit(),
    'ketrel:audit:export': async (_sender, sent) => {
      const request = validated(AuditExportRequest, sent)
      const { format } = request
      const today = new Date().toISOString().slice(0, 10)
      const path = await shell.dialogs.chooseSave({
        title: 'Export audit log',
        suggestedPath: `ketrel-audit-${today}.${format}`,
        filters: [{ name: format.toUpperCase(), extensions: [format] }],
      })
      if (path === undefined) return { ok: false, canceled: true }
      return { ok: true, path, rows: await audit.exportAudit(path, request) }
    },
  } satisfies Handlers
}

/** Removes old audit rows at once, and then regularly for as long as the application runs. */
export function removeOldAuditRows(audit: AuditLog): void {
  void audit.runAuditRetention()
  setInterval(() => void audit.runAuditRetention(), RETENTION_EVERY_MS).unref()
}
