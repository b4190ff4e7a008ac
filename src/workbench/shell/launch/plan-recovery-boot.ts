// What does a launch do with the unsaved work of earlier runs? After a crash the newest comes back by
// itself; the rest is offered.

import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import {
  journalHasContent,
  type LaunchRecoveryInfo,
  type RecoveryJournal,
} from '../../../shared/recovery/recovery-journal'
import { parseWorkspaceConnectionId } from '../../../shared/workspace/workspace-connection-id'
import { planResume, type ResumePlan } from './plan-resume'
import { pickJournalToResume } from '../../store/recovery/pending-recoveries'

export interface RecoveryBootPlan {
  readonly resume: { readonly journal: RecoveryJournal; readonly plan: ResumePlan } | undefined
  readonly noticeOnly: LaunchRecoveryInfo['cause'] // set when a crash left nothing to bring back
  readonly offers: readonly RecoveryOffer[] // newest first
}

export interface RecoveryOffer {
  readonly journal: RecoveryJournal
  readonly restorable: boolean // its connection can still be opened
}

export function planRecoveryBoot(
  info: LaunchRecoveryInfo | undefined,
  savedConnections: readonly ConnectionConfig[],
  profileIds: readonly string[],
): RecoveryBootPlan {
  if (!info) return { resume: undefined, noticeOnly: null, offers: [] }
  const planFor = (connectionId: string) =>
    planResume({ resume: true, connectionId }, savedConnections, profileIds)
  // Work that no connection brings back is offered at every launch, until the user has it or discards it.
  const isStranded = (id: string) => !planFor(id) && !parseWorkspaceConnectionId(id)
  const candidates = info.journals.filter(
    (journal) =>
      journalHasContent(journal) &&
      (info.announce.includes(journal.connectionId) || isStranded(journal.connectionId)),
  )
  const journal = info.unclean
    ? pickJournalToResume(candidates, (id) => planFor(id) !== undefined)
    : undefined
  const plan = journal && planFor(journal.connectionId)
  const offers = candidates
    .filter((candidate) => candidate !== journal)
    .toSorted((one, other) => other.savedAt - one.savedAt)
    .map((offered) => ({
      journal: offered,
      restorable: planFor(offered.connectionId) !== undefined,
    }))
  return {
    resume: journal && plan && { journal, plan },
    noticeOnly: info.unclean && !journal && offers.length === 0 ? info.cause : null,
    offers,
  }
}
