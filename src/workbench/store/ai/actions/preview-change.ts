// Runs an approved change as a Safe Run, which the user then commits or rolls back, and answers the card with
// how that ended.

import { keptServerText } from '../../../../shared/errors/written-by-routine'
import { plural } from '../../../../shared/plural'
import type { SafeRunState } from '../../session/safe-run-state'
import type { Session } from '../../session/session'
import type { AgentCard } from '../../session/agent-card'
import { nextTurn, type CardOutcome, type CardRun } from './card-desk'
import { asksAbout } from './run-in-tab'

export async function previewChange(run: CardRun, tabId: string, sql: string): Promise<void> {
  const { getState: get } = run.store
  // Remembers the token of whatever Safe Run is there now, so that a leftover of the same tab is
  // not taken for this card's run. It is stored before the start, because cancelCard may need it
  // while runSafeRun is still awaited.
  const safeRunPrev = get().safeRun?.token
  run.desk.patch(run.card.id, { safeRunPrev })
  await get().runSafeRun({ sql })
  // Is not awaited: the following goes on through the store subscription after this function has
  // returned, for as long as the user reviews.
  followPreview(run, tabId, safeRunPrev)
}

/** Returns the Safe Run that was started for the card. */
export function previewOf(
  { safeRun }: Session,
  { tabId, safeRunPrev }: Pick<AgentCard, 'tabId' | 'safeRunPrev'>,
): SafeRunState | undefined {
  // With safeRunPrev 4, a run with token 4 in this tab is the old one and a run with token 5
  // belongs to the card. With undefined, any run in the tab counts.
  const isOwn = safeRun !== null && safeRun.tabId === tabId && safeRun.token !== safeRunPrev
  return isOwn ? safeRun : undefined
}

/**
 * What one look at the store can find. Closed, ended and broken stop the watching at once,
 * underWay only updates the note, and absent must hold for a second look before it counts.
 */
type Stage =
  | { readonly state: 'closed' } // the card was answered meanwhile
  | { readonly state: 'absent' }
  | { readonly state: 'underWay'; readonly note: string }
  | { readonly state: 'ended'; readonly outcome: CardOutcome; readonly note: string }
  | { readonly state: 'broken'; readonly error: string; readonly dbError: string }

/**
 * Watches the card's Safe Run until it has ended, and settles the card. Looks at every change of the store,
 * since the record of a run may be gone a moment later.
 */
function followPreview(
  { store, desk, card: { id } }: CardRun,
  tabId: string,
  safeRunPrev: number | undefined,
): void {
  // The furthest point seen so far, which picks the closing text in whyAbsent. It never goes back
  // from shown to asked.
  let hasBeen: 'nothing' | 'asked' | 'shown' = 'nothing'
  // Keeps a single second look pending, however many store changes arrive in the meantime.
  let isChecking = false
  // Subscribes before the first look, because look may call stop at once and the constant must
  // have its value by then.
  const stop = store.subscribe(look)
  look()

  function look(): void {
    const stage = stageNow()
    switch (stage.state) {
      case 'closed':
        return stop()
      case 'ended':
        // Unsubscribes first, since settling changes the store and would call look again from
        // within itself.
        stop()
        desk.settle(id, stage.outcome, stage.note)
        return
      case 'broken':
        stop()
        return desk.fail(id, stage.error, { dbError: stage.dbError })
      case 'underWay':
        // Patches only a note that differs. Each patch changes the store and so calls look again,
        // which would never end without this comparison.
        if (desk.find(id)?.note !== stage.note) desk.patch(id, { note: stage.note })
        return
      case 'absent':
        if (!isChecking) void checkAgain()
    }
  }

  /**
   * Looks again a moment later before the run counts as absent: a confirmed run starts just
   * after its question has closed.
   */
  async function checkAgain(): Promise<void> {
    isChecking = true
    await nextTurn()
    isChecking = false
    // Covers both a run that has appeared and a card that was settled during the wait.
    if (stageNow().state !== 'absent') return look()
    stop()
    const [outcome, note] = whyAbsent[hasBeen]
    desk.settle(id, outcome, note)
  }

  function stageNow(): Stage {
    // Comes before the other checks, so that a card cancelled meanwhile gets no further notes.
    if (!desk.findOpen(id)) return { state: 'closed' }
    const session = store.getState()
    const preview = previewOf(session, { tabId, safeRunPrev })
    if (preview) {
      hasBeen = 'shown'
      return stageOf(preview)
    }
    // Reached only without a run of the card's own. Neither a run nor an open question means
    // absent.
    if (!asksAbout(session, tabId)) return { state: 'absent' }
    if (hasBeen === 'nothing') hasBeen = 'asked'
    return { state: 'underWay', note: 'Waiting for your confirmation…' }
  }
}

/**
 * Read by the value of hasBeen: a question that vanished without a run was declined, and a run
 * that vanished without an end was closed by the user.
 */
const whyAbsent = {
  nothing: ['failed', 'The preview did not start. Nothing ran.'],
  asked: ['rejected', 'The user declined the confirmation. Nothing ran.'],
  shown: ['rejected', 'The user closed the preview. Nothing changed.'],
} as const satisfies Record<string, readonly [CardOutcome, string]>

function stageOf({ phase, report, endReason, error, errorCode }: SafeRunState): Stage {
  const underWay = (note: string) => ({ state: 'underWay', note }) as const
  const ended = (outcome: CardOutcome, note: string) => ({ state: 'ended', outcome, note }) as const
  switch (phase) {
    case 'running':
      return underWay('Running the preview…')
    case 'review':
      return underWay('Preview ready. Review it in the Safe Run panel, then commit or roll back.')
    case 'finishing':
      return underWay('Finishing…')
    case 'committed': {
      const affected = report?.affected ?? 0
      // A nested run was committed inside a transaction that the user had open. A report with 3
      // affected rows and nested set gives the count of 3 and then the sentence about the open
      // transaction.
      const isNested = report?.nested === true
      const saved = isNested ? ' They are saved once you commit your open transaction.' : ''
      return ended('applied', `Committed: ${affected} ${plural(affected, 'row')} affected.${saved}`)
    }
    case 'failed': {
      const message = error ?? 'The preview failed.'
      // The note shows the message in full, and the text kept for the model goes separately as
      // dbError.
      return { state: 'broken', error: message, dbError: keptServerText(message, errorCode) }
    }
    case 'rolledBack':
      // Three ways to be rolled back give three outcomes: a timeout is failed, the user's own
      // decision is rejected, and every other reason is cancelled.
      if (endReason === 'timeout') {
        const note = 'The review window ran out and the change was rolled back. Nothing changed.'
        return ended('failed', note)
      }
      return endReason === 'user'
        ? ended('rejected', 'The user rolled back the preview. Nothing changed.')
        : ended(
            'cancelled',
            'The connection changed; the preview was rolled back. Nothing changed.',
          )
  }
}
