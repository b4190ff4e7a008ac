// What outside AI clients would like to change, while it waits for the user and for an hour after. A client
// asks for the outcome as often as it likes, and an approved proposal is never taken back.

import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { AiActionResult } from '../../../shared/ai/agent-actions'
import type { ExternalAction } from '../../ai/actions/external-actions'
import { releasedTexts } from '../../ai/released-texts'
import {
  proposalOutcome,
  type ProposalKind,
  type ProposalOutcome,
  type Withdrawal,
} from './proposal-outcome'

const MOST_OPEN = 5
const EXPIRY_MS = 10 * 60_000
const KEEP_MS = 60 * 60_000

const EXPIRED: Withdrawal = { reason: 'Withdrawn: the request expired.', expired: true }

export interface ProposalRequest {
  readonly kind: ProposalKind
  readonly client: string
  readonly connectionId: string
  readonly connectionName: string
  readonly args: Record<string, unknown>
}

/** As the client reads it. */
export interface ProposalView {
  readonly proposal_id: string
  readonly status: ProposalOutcome['status'] | 'waiting_for_approval'
  readonly message: string
  readonly rows_affected?: number
}

export interface ProposalParts {
  /** Shows the proposal to the user. */
  readonly start: (
    request: ProposalRequest,
  ) =>
    | { readonly ok: true; readonly action: ExternalAction }
    | { readonly ok: false; readonly note: string }
  readonly redact: (connectionId: string, text: string, released: readonly string[]) => string
  readonly expiryMs?: number
}

export type Proposals = ReturnType<typeof createProposals>

interface Proposal {
  readonly id: string
  readonly kind: ProposalKind
  readonly connectionId: string
  readonly args: Record<string, unknown>
  readonly action: ExternalAction
  readonly answered: Promise<void>
  readonly expiry: NodeJS.Timeout
  withdrawal?: Withdrawal
  outcome?: ProposalOutcome & { readonly at: number }
}

export function createProposals({ start, redact, expiryMs = EXPIRY_MS }: ProposalParts) {
  const proposals = new Map<string, Proposal>()
  const changedAt = new Map<string, number>()

  return {
    /** When the user last let a client change something on this connection. */
    lastChangeOf: (connectionId: string): number => changedAt.get(connectionId) ?? 0,

    create(request: ProposalRequest): { ok: true; id: string } | { ok: false; note: string } {
      forgetOldOutcomes()
      if (waiting().length >= MOST_OPEN) {
        const note =
          'Too many proposals are waiting for the user in Ketrel. Try again after they answer.'
        return { ok: false, note }
      }
      const started = start(request)
      if (!started.ok) return started
      const { action } = started
      const { kind, connectionId, args } = request
      const proposal: Proposal = {
        id: randomUUID(),
        kind,
        connectionId,
        args,
        action,
        answered: action.result.then((answer) => settle(proposal, answer)),
        // Repeated, since a proposal that is being carried out stays, and waits for the user anew if that fails.
        expiry: setInterval(() => takeBack(proposal, EXPIRED), expiryMs).unref(),
      }
      proposals.set(proposal.id, proposal)
      return { ok: true, id: proposal.id }
    },

    /** Resolves to the proposal once the user has answered or the time is up; to undefined for an unknown id. */
    async wait(id: string, waitMs: number, signal: AbortSignal): Promise<ProposalView | undefined> {
      const proposal = proposals.get(id)
      if (!proposal) return undefined
      const over = new AbortController()
      const until = AbortSignal.any([signal, over.signal])
      const timeIsUp = pause(waitMs, undefined, { signal: until }).catch(() => {})
      await Promise.race([proposal.answered, timeIsUp])
      over.abort()
      return viewOf(proposal)
    },

    /** Takes back the proposals that the user has not approved yet and for which `reasonFor` returns a reason. */
    recheck(reasonFor: (connectionId: string, kind: ProposalKind) => string | undefined): void {
      for (const proposal of waiting()) {
        const reason = reasonFor(proposal.connectionId, proposal.kind)
        if (reason !== undefined) takeBack(proposal, { reason, expired: false })
      }
    },
  }

  function settle(proposal: Proposal, answer: AiActionResult): void {
    clearInterval(proposal.expiry)
    const { kind, connectionId, args, withdrawal, action } = proposal
    const outcome = proposalOutcome(answer, {
      kind,
      withdrawal,
      wasApproved: action.approved(),
      redact: (text) => redact(connectionId, text, releasedTexts(args)),
    })
    proposal.outcome = { ...outcome, at: Date.now() }
    if (kind === 'change' && action.approved()) changedAt.set(connectionId, Date.now())
  }

  function takeBack(proposal: Proposal, withdrawal: Withdrawal): void {
    if (!proposal.action.approved() && proposal.action.withdraw(withdrawal.reason)) {
      proposal.withdrawal = withdrawal
    }
  }

  function waiting(): Proposal[] {
    return [...proposals.values()].filter(({ outcome }) => !outcome)
  }

  function forgetOldOutcomes(): void {
    const oldest = Date.now() - KEEP_MS
    for (const { id, outcome } of proposals.values()) {
      if (outcome && outcome.at < oldest) proposals.delete(id)
    }
  }
}

function viewOf({ id, outcome }: Proposal): ProposalView {
  if (!outcome) {
    return {
      proposal_id: id,
      status: 'waiting_for_approval',
      message: 'Waiting for the user to approve in Ketrel. Call check_proposal with this id.',
    }
  }
  const { status, message, rowsAffected } = outcome
  const rows = rowsAffected === undefined ? {} : { rows_affected: rowsAffected }
  return { proposal_id: id, status, message, ...rows }
}
