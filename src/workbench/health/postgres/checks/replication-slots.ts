// Does a replication slot keep the server from removing its old WAL?

import { serverOperator } from '../../../../shared/engines/server-operator'
import { singleQuoted } from '../../../../shared/engines/text-literals'
import { isTrue, numberOrNull, textOf, type CheckRow } from '../../result/cell-values'
import { sizeText } from '../../result/figures'
import { worstStatus, type HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

/**
 * Reads the replication slots with the amount of WAL between each restart_lsn and the server's
 * present position, then judges them one by one. A lost or inactive slot gets a finding with a
 * statement that drops it. An active slot that is not lost is reported only from 10 GiB on, and
 * without an action.
 */
const SEVERE_BYTES = 10 * 1024 ** 3
const EQUALS = serverOperator('=')

/**
 * Recovery forbids pg_current_wal_lsn(), so a standby measures from the last replayed position.
 * Reading wal_status through to_jsonb gives null on a server whose view has no such column, where
 * naming the column would make the query fail.
 */
export const replicationSlots: PgCheck = {
  id: 'ov-slots',
  title: 'Replication slots',
  tab: 'overview',
  tile: 'Replication',
  sql: `SELECT slot_name, slot_type, active, to_jsonb(s) ->> 'wal_status' AS wal_status, restart_lsn::text AS restart_lsn,
  CASE WHEN restart_lsn IS NULL THEN NULL
    WHEN pg_is_in_recovery() THEN pg_wal_lsn_diff(pg_last_wal_replay_lsn(), restart_lsn)
    ELSE pg_wal_lsn_diff(pg_current_wal_lsn(), restart_lsn) END AS retained_bytes
FROM pg_replication_slots s ORDER BY 5 DESC NULLS LAST`,
  interpret(rows) {
    const findings = rows.flatMap((row) => slotFinding(row) ?? [])
    const summary =
      rows.length > 0
        ? `${rows.length} slot(s), ${findings.length} issue(s)`
        : 'No replication slots'
    return { status: worstStatus(findings), summary, findings }
  },
}

function slotFinding(row: CheckRow): HealthFinding | undefined {
  const name = textOf(row.slot_name)
  const retained = numberOrNull(row.retained_bytes)
  const size = retained === null ? null : sizeText(retained)
  const isLost = row.wal_status === 'lost'
  // An unknown amount counts as zero, so a slot without restart_lsn is never severe.
  const isSevere = (retained ?? 0) >= SEVERE_BYTES
  const id = `slot:${name}`
  // An inactive slot that holds 2 GiB gets a warning, with 12 GiB it is critical; a lost one is
  // critical whatever its size. The drop statement selects from pg_replication_slots, so if the
  // slot has become active or its restart_lsn has moved, no row matches and nothing is dropped.
  if (isLost || !isTrue(row.active)) {
    return {
      id,
      status: isLost || isSevere ? 'crit' : 'warn',
      title: isLost ? `Slot ${name} has lost WAL` : `Slot ${name} is inactive and retaining WAL`,
      evidence: `${textOf(row.slot_type)} slot, ${size === null ? 'no restart_lsn' : `${size} of WAL retained`}. An inactive slot makes pg_wal grow until the disk fills.`,
      action: {
        label: 'Drop slot',
        // Somebody may have read from it meanwhile.
        sql: `SELECT pg_catalog.pg_drop_replication_slot(slot_name) FROM pg_catalog.pg_replication_slots
WHERE slot_name ${EQUALS} ${singleQuoted(name)} AND NOT active
  AND restart_lsn ${row.restart_lsn ? `${EQUALS} ${singleQuoted(textOf(row.restart_lsn))}` : 'IS NULL'};`,
        destructive: true,
      },
    }
  }
  if (!isSevere) return undefined
  return {
    id,
    status: 'warn',
    title: `Slot ${name} is ${size} behind`,
    evidence: 'The consumer is connected but not keeping up; WAL accumulates meanwhile.',
  }
}
