// How far is each database from the point where the server stops taking writes, for want of transaction ids?

import { numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { countText, percentText } from '../../result/figures'
import { worstStatus, type HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

/**
 * 2 to the 31st is 2,147,483,648. Both the percentage used and the ids left are measured from it,
 * so the two stay consistent with each other.
 */
const ALL_IDS = 2 ** 31
/**
 * Handed to numberOf beside the freeze_max_age column. It equals PostgreSQL's default for
 * autovacuum_freeze_max_age.
 */
const USUAL_FREEZE_AGE = 200_000_000

/**
 * The query sorts by age, so its limit of 20 drops the youngest databases and the table lists the
 * oldest first. The setting is repeated on every row, which lets databaseFinding judge a row
 * without seeing the others.
 */
export const wraparound: PgCheck = {
  id: 'maint-wraparound',
  title: 'Transaction-ID wraparound',
  tab: 'maintenance',
  tile: 'Wraparound',
  sql: `SELECT datname, age(datfrozenxid) AS xid_age, mxid_age(datminmxid) AS mxid_age,
  current_setting('autovacuum_freeze_max_age')::bigint AS freeze_max_age
FROM pg_database WHERE datallowconn ORDER BY age(datfrozenxid) DESC LIMIT 20`,
  interpret(rows) {
    // A database without a finding yields undefined, which becomes an empty array and vanishes in
    // the flattening.
    const findings = rows.flatMap((row) => databaseFinding(row) ?? [])
    // The 0 matters when no rows came: Math.max of nothing would be -Infinity.
    const oldest = Math.max(0, ...rows.map((row) => numberOf(row.xid_age)))
    return {
      status: worstStatus(findings),
      summary:
        rows.length > 0 ? `${countText(ALL_IDS - oldest)} xids to wraparound` : 'No databases',
      findings,
      table: {
        columns: [
          { key: 'name', label: 'Database', width: 200 },
          { key: 'age', label: 'xid age', align: 'right', width: 120 },
          { key: 'left', label: 'Distance to wraparound', align: 'right', width: 180 },
          { key: 'multixacts', label: 'mxid age', align: 'right', width: 120 },
        ],
        rows: rows.map((row) => ({
          name: textOf(row.datname),
          age: countText(numberOf(row.xid_age)),
          left: countText(ALL_IDS - numberOf(row.xid_age)),
          multixacts: countText(numberOf(row.mxid_age)),
        })),
      },
    }
  },
}

/**
 * The id of the finding carries the database name, so several databases can be reported side by
 * side.
 */
function databaseFinding(row: CheckRow): HealthFinding | undefined {
  const age = numberOf(row.xid_age)
  const freezeAge = numberOf(row.freeze_max_age, USUAL_FREEZE_AGE)
  const used = (age / ALL_IDS) * 100
  // Silence needs both conditions. With a freeze age of 200 million, an age of 350 million is only
  // 16% of the way but exceeds 300 million, so it warns. With a freeze age of one billion the 40%
  // mark, about 859 million, is reached first. From 75%, about 1.61 billion, the finding is
  // critical.
  if (used < 40 && age < 1.5 * freezeAge) return undefined
  const name = textOf(row.datname)
  return {
    id: `xid:${name}`,
    status: used >= 75 ? 'crit' : 'warn',
    title: `${name} is ${percentText(used, 0)} of the way to transaction-ID wraparound`,
    evidence: `datfrozenxid age ${countText(age)}; ${countText(ALL_IDS - age)} transactions left before Postgres stops accepting writes. Autovacuum normally freezes at ${countText(freezeAge)}, so something is blocking it (old transactions, replication slots, prepared transactions).`,
    action: {
      label: 'VACUUM (FREEZE)',
      note: 'Find the oldest xmin holders (long transactions, inactive slots, prepared transactions), clear them, then VACUUM (FREEZE) the oldest tables.',
    },
  }
}
