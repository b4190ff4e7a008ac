// What an outside AI client reads about a proposal once the user has answered it. "Nothing was changed" may
// only be said where it is certain.

import type { AiActionResult } from '../../../shared/ai/agent-actions'
import { memoryRef } from '../../../shared/ai/memory-prompt'

export type ProposalKind = 'change' | 'remember'

export interface ProposalOutcome {
  readonly status: 'applied' | 'declined' | 'failed' | 'expired'
  readonly message: string
  readonly rowsAffected?: number | undefined
}

export interface Withdrawal {
  readonly reason: string
  readonly expired: boolean
}

interface AnsweredProposal {
  readonly kind: ProposalKind
  /**
   * Tells two cancellations apart: before the approval nothing has run, after it something may
   * have.
   */
  readonly wasApproved: boolean
  readonly withdrawal: Withdrawal | undefined
  /** Keeps out of a text what the client must not learn of the connection. */
  readonly redact: (text: string) => string
}

const LONGEST_NOTE = 300
const LONGEST_ERROR = 400
const NOTHING_CHANGED = 'Nothing was changed.'

/**
 * Turns the user's answer into a status and a message. Notes and errors are cut to a fixed length.
 */
export function proposalOutcome(
  { outcome, note, memoryId, dbError, data }: AiActionResult,
  { kind, wasApproved, withdrawal, redact }: AnsweredProposal,
): ProposalOutcome {
  const shortNote = note?.slice(0, LONGEST_NOTE)
  switch (outcome) {
    case 'applied': {
      if (kind === 'remember') {
        const message = memoryId ? `Remembered as ${memoryRef(memoryId)}.` : 'Remembered.'
        return { status: 'applied', message }
      }
      // Searches the full note, not the shortened one: "3 rows affected" gives 3. The look-behind
      // lets a match begin only at the first digit of a number. Without a count in the note, the
      // row count of the data is used.
      const counted = /(?<!\d)(\d+)\s+rows?\b/.exec(note ?? '')?.[1]
      const rowsAffected = counted === undefined ? data?.rowCount : Number(counted)
      return { status: 'applied', message: shortNote || 'Applied.', rowsAffected }
    }
    case 'rejected': {
      const message = `The user declined${shortNote ? `: ${shortNote}` : `. ${NOTHING_CHANGED}`}`
      return { status: 'declined', message }
    }
    case 'failed':
      // Redacted before it is cut, since half of a secret might no longer be recognised. An empty
      // error falls back to the note.
      return { status: 'failed', message: firstLine(redact(dbError || note || 'It failed.')) }
    case 'cancelled':
      if (wasApproved) {
        const message =
          'It was approved but stopped before it finished. It may have run: check the data before ' +
          'trying again.'
        return { status: 'failed', message }
      }
      // Without a withdrawal it was the user who cancelled, so the status is `declined`.
      return {
        status: withdrawal?.expired ? 'expired' : 'declined',
        message: `${withdrawal?.reason ?? 'Cancelled in Ketrel.'} ${NOTHING_CHANGED}`,
      }
  }
}

function firstLine(text: string): string {
  return text.split(/[\r\n]/, 1)[0]!.slice(0, LONGEST_ERROR)
}
