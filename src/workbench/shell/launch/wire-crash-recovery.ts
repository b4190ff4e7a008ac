// Joins the crash journal to the page: what writes it, what waits for it, and what tells the user.

import type { RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import { setBeforeCommitHook } from '../../store/edits/commit-edits'
import { discardOnly } from '../../grid/cells/discard-edits'
import { writesTheSame, type PendingEdit } from '../../store/session/pending-edit'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { createEmptyTab } from '../../store/session/workbench-tab'
import {
  dropRecovery,
  onRecoveryRestored,
  onRecoveryTargetChanged,
  recoveryContext,
} from '../../store/recovery/pending-recoveries'
import { flushRecoveryJournal, installRecoveryJournal } from '../../store/recovery/recovery-journal'
import {
  announceRestored,
  announceTargetChanged,
  renewOffer,
  TOAST_ID,
  withdrawOffer,
  type RecoveryToastDeps,
} from './recovery-toasts'

let recoveryWired = false

/** Connects the crash journal on the first call. Returns what the buttons of the toasts do. */
export function wireCrashRecovery(): RecoveryToastDeps {
  if (!recoveryWired) {
    recoveryWired = true
    installRecoveryJournal(useSession, ipc.recovery)
    setBeforeCommitHook(flushRecoveryJournal)
    useSession.subscribe(({ connectionState }, previous) => {
      if (connectionState !== previous.connectionState) renewOffer(useUpdateToasts.getState())
    })
    onRecoveryTargetChanged((journal) => {
      withdrawOffer(journal.connectionId, useUpdateToasts.getState())
      announceTargetChanged(journal, toastDeps())
    })
    onRecoveryRestored((work) => {
      withdrawOffer(work.journal.connectionId, useUpdateToasts.getState())
      announceRestored(work, recoveryContext().cause, toastDeps())
      dismissOnceTouched(work.edits)
      void settleRestored(work.journal)
    })
  }
  return toastDeps()
}

function toastDeps(): RecoveryToastDeps {
  const { push, dismiss } = useUpdateToasts.getState()
  return {
    push,
    dismiss,
    hasLog: recoveryContext().hasLog,
    discardEdits(restored) {
      const ids = new Set(restored.map(({ id }) => id))
      dismiss(TOAST_ID)
      discardOnly(({ id }) => ids.has(id))
    },
    discardSnapshot(connectionId) {
      dropRecovery(connectionId) // or a connect later in this run would bring it back
      void resolve(connectionId)
    },
    openAsSql,
    showLog: () => void ipc.recovery.showLog().catch(logFailure),
  }
}

/** Closes the notice once a restored edit has changed, since its "Discard edits" would discard that, too. */
function dismissOnceTouched(restored: readonly PendingEdit[]): void {
  if (restored.length === 0) return
  const stop = useSession.subscribe(({ pendingEditsByTab }, previous) => {
    if (pendingEditsByTab === previous.pendingEditsByTab) return
    const staged = new Map([...pendingEditsByTab.values()].flat().map((edit) => [edit.id, edit]))
    const isUntouched = restored.every((edit) => {
      const now = staged.get(edit.id)
      return now && writesTheSame(now, edit)
    })
    if (isUntouched) return
    stop()
    useUpdateToasts.getState().dismiss(TOAST_ID)
  })
}

/** Lets the application delete the old copy of restored work, or keep it aside if no new one could be written. */
async function settleRestored({ connectionId }: RecoveryJournal): Promise<void> {
  const isWritten = await flushRecoveryJournal().catch(() => false)
  await resolve(connectionId, !isWritten)
}

function openAsSql(journal: RecoveryJournal): void {
  const { defaultPageSize } = useSession.getState().settings
  const recovered = journal.strip.tabs.flatMap(({ kind, sql, title }) => {
    if (kind !== 'sql' || typeof sql !== 'string' || sql.trim() === '') return []
    const name = typeof title === 'string' && title ? title : 'query'
    return [{ ...createEmptyTab(defaultPageSize, `recovered-${name}`), sql }]
  })
  useSession.setState(({ tabs }) => ({ tabs: [...tabs, ...recovered] }))
  if (recovered[0]) useSession.getState().setActiveTab(recovered[0].id)
  void settleRestored(journal)
}

async function resolve(connectionId: string, keepAsRestored = false): Promise<void> {
  await ipc.recovery.resolve(connectionId, keepAsRestored).catch(logFailure)
}

function logFailure(error: unknown): void {
  console.error('[ketrel] crash recovery failed', error)
}
