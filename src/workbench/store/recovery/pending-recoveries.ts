// The unsaved work of earlier runs, as the application handed it over at launch. Each connection's comes
// back once, when that connection is opened.

import type { PendingEdit } from '../session/pending-edit'
import type { LaunchRecoveryInfo, RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import { sameTarget, type ConnectionTarget } from '../../../shared/recovery/same-target'

export interface RestoredWork {
  readonly journal: RecoveryJournal
  readonly tabs: number // in the strip after the restore
  readonly edits: readonly PendingEdit[] // put back
}

type LaunchContext = Pick<LaunchRecoveryInfo, 'cause' | 'hasLog'>

let pending: readonly RecoveryJournal[] = []
let context: LaunchContext = { cause: null, hasLog: false }
let tellRestored = (_work: RestoredWork) => {}
let tellTargetChanged = (_journal: RecoveryJournal) => {}

export function setPendingRecoveries({ journals, cause, hasLog }: LaunchRecoveryInfo): void {
  pending = journals
  context = { cause, hasLog }
}

export function recoveryContext(): LaunchContext {
  return context
}

/** Returns the journal to restore now, and forgets it, even if it turns out to be for another database. */
export function takeRecoveryFor(
  connectionId: string,
  target: ConnectionTarget,
): RecoveryJournal | undefined {
  const journal = pending.find((candidate) => candidate.connectionId === connectionId)
  dropRecovery(connectionId)
  if (!journal?.target) return journal
  const { tunnel = target.tunnel } = journal.target
  if (sameTarget({ ...journal.target, tunnel }, target)) return journal
  tellTargetChanged(journal)
  return undefined
}

export function isRecoveryPending(connectionId: string): boolean {
  return pending.some((journal) => journal.connectionId === connectionId)
}

/** Forgets work that the user discarded, so that connecting later does not bring it back. */
export function dropRecovery(connectionId: string): void {
  pending = pending.filter((journal) => journal.connectionId !== connectionId)
}

/** The newest journal whose connection can be opened again. */
export function pickJournalToResume(
  journals: readonly RecoveryJournal[],
  canResume: (connectionId: string) => boolean,
): RecoveryJournal | undefined {
  const [newest] = journals
    .filter(({ connectionId }) => canResume(connectionId))
    .toSorted((one, other) => other.savedAt - one.savedAt)
  return newest
}

export function onRecoveryRestored(handler: typeof tellRestored): void {
  tellRestored = handler
}

export function onRecoveryTargetChanged(handler: typeof tellTargetChanged): void {
  tellTargetChanged = handler
}

export function notifyRecoveryRestored(work: RestoredWork): void {
  tellRestored(work)
}

export function snapshotTarget(config: ConnectionTarget): ConnectionTarget {
  const { engine, host, port, database, user, tunnel } = config
  return { engine, host, port, database, user, tunnel }
}
