// About which dangers need nobody be asked after a migration check?

import type { Danger } from '../../../shared/sql/dangers-of-sql'
import type { SettledDanger } from '../../store/safe-mode/settled-dangers'
import type { MigrationCheck } from './check-migration'
import type { LintRuleId } from './lint-rules'

/** `isAccepted` says that the user has read the findings, and wants to run the text all the same. */
export function settledByCheck(
  { findings, keepingValues }: Pick<MigrationCheck, 'findings' | 'keepingValues'>,
  isAccepted: boolean,
): SettledDanger[] {
  const ruledOut = keepingValues.map((statement) => ({ statement, danger: 'newType' }) as const)
  if (!isAccepted) return ruledOut
  const accepted = findings.flatMap(({ rule, statement }) => {
    const danger = NAMED_BY[rule.id]
    return danger ? [{ statement, danger }] : []
  })
  return [...ruledOut, ...accepted]
}

// Constraints are missing, since the check only speaks of primary keys, and one statement may drop others as well.
const NAMED_BY: Partial<Readonly<Record<LintRuleId, Danger>>> = {
  'change-column-type': 'newType',
  'drop-column': 'dropColumn',
  'drop-table': 'dropTable',
  'drop-index-non-concurrent': 'dropIndex',
  'rename-column': 'rename',
  'rename-table': 'rename',
  truncate: 'truncate',
}
