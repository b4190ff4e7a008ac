// What the user is told about unsaved work of earlier runs, and what can be done with it there and then.

import { plural } from '../../../shared/plural'
import type { LaunchRecoveryInfo, RecoveryJournal } from '../../../shared/recovery/recovery-journal'
import type { PendingEdit } from '../../store/session/pending-edit'
import { connectionLabel } from '../../store/presentation/connection-label'
import { useSession } from '../../store/use-session'
import { isOnSqlDatabase } from '../../store/workspace/workspace-queries'
import type { Toast, ToastAction, ToastStack } from '../../store/use-update-toasts'
import { isRecoveryPending, type RestoredWork } from '../../store/recovery/pending-recoveries'
import type { RecoveryOffer } from './plan-recovery-boot'
import { recoveryNotice } from './recovery-notice'

/**
 * Exported because the wiring dismisses this notice itself. The offer and the target warning have
 * ids of their own, so closing one leaves the others alone.
 */
export const TOAST_ID = 'crash-recovery'
const OFFER_ID = `${TOAST_ID}-offer`
const TARGET_ID = `${TOAST_ID}-target`

/** What the buttons of the toasts do. */
export interface RecoveryToastDeps extends Pick<ToastStack, 'push' | 'dismiss'> {
  readonly hasLog: boolean
  /**
   * Takes edits that are already back in the session, whereas discardSnapshot drops stored work
   * that has not been restored.
   */
  discardEdits(restored: readonly PendingEdit[]): void
  discardSnapshot(connectionId: string): void
  openAsSql(journal: RecoveryJournal): void
  showLog(): void
}

/**
 * The offer shown last. It is not cleared when its toast closes, so renewOffer and withdrawOffer
 * first look for the toast in the stack before they use it.
 */
let shownOffer: { readonly connectionId: string; moveOn(): void; show(): void } | undefined

type Cause = LaunchRecoveryInfo['cause']

/**
 * The edit count comes from the edits that were restored, but the number possibly committed is
 * counted in the journal. The restored edits also go to the toast, whose discard button acts on
 * exactly those.
 */
export function announceRestored(
  { journal, tabs, edits }: RestoredWork,
  cause: Cause,
  deps: RecoveryToastDeps,
): void {
  const { txnActive, omitted } = journal
  const maybeCommitted = journal.edits.filter((edit) => edit.maybeCommitted).length
  const counts = { tabs, edits: edits.length, maybeCommitted }
  const notice = recoveryNotice({ cause, ...counts, txnActive, omitted })
  deps.push({ id: TOAST_ID, ...toastFor(notice, deps, { edits }) })
}

/**
 * Only the title is taken from recoveryNotice; the detail is replaced. With no edits passed on,
 * the toast gets no "Discard edits" button.
 */
export function announceNothingToRestore(cause: Cause, deps: RecoveryToastDeps): void {
  const { title } = recoveryNotice({ cause, tabs: 0, edits: 0, txnActive: false })
  const notice = { title, detail: 'Nothing needed to be restored.' }
  deps.push({ id: TOAST_ID, ...toastFor(notice, deps, { edits: [] }) })
}

/** Offers unsaved work of earlier runs, one after the other. Closing a toast leaves the rest for the next launch. */
export function announceOffers(offers: readonly RecoveryOffer[], deps: RecoveryToastDeps): void {
  // The pending check runs again for the remaining offers each time one is closed, so work that
  // stopped being pending in the meantime is skipped. With offers A, B and C, A is shown with "2
  // more after this" and closing it calls this function with B and C.
  const [offer, ...others] = offers.filter(({ journal }) => isRecoveryPending(journal.connectionId))
  if (!offer) return
  const { journal, restorable } = offer
  const moveOn = () => {
    deps.dismiss(OFFER_ID)
    announceOffers(others, deps)
  }
  const openSql = () => {
    deps.openAsSql(journal)
    moveOn()
  }
  // Kept as a function because the text and the buttons depend on the database that is open at
  // that moment. renewOffer calls it again under the same toast id when the connection state
  // changes.
  const show = () => {
    const isOpenable = !restorable && hasSql(journal)
    const actions = decisions(journal, deps, moveOn)
    deps.push({
      id: OFFER_ID,
      tone: 'warn',
      title: 'Unsaved work from an earlier session',
      detail: `${describeSnapshot(journal)}. ${howToRestore(restorable, isOpenable)}${others.length > 0 ? ` (${others.length} more after this.)` : ''}`,
      actions:
        isOpenable && isOnSqlDatabase()
          ? [{ label: 'Open its SQL', run: openSql }, ...actions]
          : actions,
    })
  }
  shownOffer = { connectionId: journal.connectionId, moveOn, show }
  show()
}

/** Shows the offer again after a connect or disconnect: opening its SQL takes an open SQL database. */
export function renewOffer({ toasts }: Pick<ToastStack, 'toasts'>): void {
  // If the user has closed the offer, a change of connection must not bring it back.
  if (toasts.some(({ id }) => id === OFFER_ID)) shownOffer?.show()
}

/**
 * Restorable work needs no SQL button, since connecting brings it back. For the rest, the sentence
 * about SQL matches the button: it promises opening only while a SQL database is open.
 */
function howToRestore(restorable: boolean, isOpenable: boolean): string {
  if (restorable) return 'It comes back when you connect to it.'
  if (!isOpenable) return 'That connection is not saved here, so it cannot be restored.'
  return isOnSqlDatabase()
    ? 'That connection is not saved here, but its SQL can be opened in this one.'
    : 'That connection is not saved here. Connect to any SQL database to open its SQL.'
}

function hasSql({ strip }: RecoveryJournal): boolean {
  // The types of the stored tab fields are checked before use, and a tab with nothing but
  // whitespace does not count as SQL. openAsSql applies the same test, so the button appears only
  // if at least one tab would open.
  return strip.tabs.some(({ kind, sql }) => kind === 'sql' && typeof sql === 'string' && sql.trim())
}

/** Closes the offer of a connection that the user has just opened, which leaves nothing to decide. */
export function withdrawOffer(connectionId: string, { toasts }: Pick<ToastStack, 'toasts'>): void {
  const isShown = toasts.some(({ id }) => id === OFFER_ID)
  // Moving on also shows the next offer, if one is left. An offer for this connection that is
  // still waiting its turn is not touched here; the pending check in announceOffers decides about
  // it.
  if (isShown && shownOffer?.connectionId === connectionId) shownOffer.moveOn()
}

/** Says that the saved work was not restored, since the connection now opens another database. */
export function announceTargetChanged(journal: RecoveryJournal, deps: RecoveryToastDeps): void {
  // Unlike the buttons of an offer, these only close their own toast, with no next one to show.
  const close = () => deps.dismiss(TARGET_ID)
  const openSql = () => {
    deps.openAsSql(journal)
    close()
  }
  deps.push({
    id: TARGET_ID,
    tone: 'warn',
    title: 'Saved work belongs to a different database',
    detail: `${describeSnapshot(journal)} was saved against another host or database than this connection now uses, so its edits were not restored.`,
    actions: [{ label: 'Open its SQL', run: openSql }, ...decisions(journal, deps, close)],
  })
}

function toastFor(
  notice: { title: string; detail: string },
  { hasLog, showLog, discardEdits }: RecoveryToastDeps,
  { edits }: Pick<RestoredWork, 'edits'>,
): Omit<Toast, 'id'> {
  const actions: ToastAction[] = []
  // Offered only if edits came back. Restored tabs are not affected by it.
  if (edits.length > 0) actions.push({ label: 'Discard edits', run: () => discardEdits(edits) })
  if (hasLog) actions.push({ label: 'Show crash log', run: showLog })
  return { tone: 'warn', ...notice, actions }
}

/**
 * Both buttons end with `then`, which closes the toast and, for an offer, shows the next one.
 * "Keep for later" does nothing else, so the stored copy stays as it is.
 */
function decisions(
  { connectionId }: RecoveryJournal,
  { discardSnapshot }: RecoveryToastDeps,
  then: () => void,
): ToastAction[] {
  const discard = () => {
    discardSnapshot(connectionId)
    then()
  }
  // The harmless one first: where there is little room, only that is in sight.
  return [
    { label: 'Keep for later', run: then },
    { label: 'Discard', run: discard },
  ]
}

function describeSnapshot({ strip, edits, connectionName: name }: RecoveryJournal): string {
  const { presentationMode } = useSession.getState().settings
  const work = [
    `${strip.tabs.length} ${plural(strip.tabs.length, 'tab')}`,
    edits.length > 0 && `${edits.length} ${plural(edits.length, 'unsaved edit')}`,
  ]
  // The name goes through connectionLabel with the current presentation mode, because the toast is
  // visible on screen. Without a name the origin is left out.
  const origin = name ? ` from connection “${connectionLabel(presentationMode, { name })}”` : ''
  return work.filter(Boolean).join(' and ') + origin
}
