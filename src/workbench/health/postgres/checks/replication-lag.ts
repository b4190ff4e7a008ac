// Do the standbys of this server keep up?

import { numberOrNull, textOf, type CheckRow } from '../../result/cell-values'
import { sizeText, timeText } from '../../result/figures'
import { worstStatus, type HealthFinding, type HealthTable } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

/**
 * Asks the server for its attached standbys and turns each row into a Standby, from which both the
 * findings and the table are built. An unknown lag stays null on the way: the limits count it as
 * zero, while the texts show it as unknown or as a dash. A standby is reported when it exceeds
 * LATE in time or in bytes, or when its state is not streaming.
 */
const LATE = { seconds: 60, bytes: 256 * 1024 ** 2 }
/**
 * Both values have to stay at or above those of LATE. standbyFinding asks for LATE first, so a
 * streaming standby between a lower value here and LATE would go unreported.
 */
const VERY_LATE = { seconds: 600, bytes: 4 * 1024 ** 3 }

/**
 * pg_current_wal_lsn() raises an error during recovery, so a standby that feeds other standbys
 * gets a null lag_bytes instead. ORDER BY 5 means lag_bytes by its position in the list.
 */
export const replicationLag: PgCheck = {
  id: 'ov-replication',
  title: 'Replication lag',
  tab: 'overview',
  tile: 'Replication',
  readsSessions: true,
  sql: `SELECT application_name, client_addr::text AS client_addr, state, sync_state,
  CASE WHEN NOT pg_is_in_recovery()
    THEN pg_wal_lsn_diff(pg_current_wal_lsn(), replay_lsn) END AS lag_bytes,
  extract(epoch FROM replay_lag)::float8 AS replay_lag_s
FROM pg_stat_replication ORDER BY 5 DESC NULLS LAST`,
  interpret(rows) {
    if (rows.length === 0) return { status: 'ok', summary: 'No standbys attached', findings: [] }
    const standbys = rows.map(standbyOf)
    const findings = standbys.flatMap((standby) => standbyFinding(standby) ?? [])
    const summary = `${rows.length} standby(s)`
    return { status: worstStatus(findings), summary, findings, table: tableOf(standbys) }
  },
}

interface Standby {
  readonly id: string
  readonly name: string
  readonly state: string
  readonly sync: string
  readonly bytes: number | null
  readonly seconds: number | null
}

function standbyOf(row: CheckRow): Standby {
  const [application, address] = [textOf(row.application_name), textOf(row.client_addr)]
  return {
    id: `repl:${application}:${address}`,
    name: application || address,
    state: textOf(row.state),
    sync: textOf(row.sync_state),
    bytes: numberOrNull(row.lag_bytes),
    seconds: numberOrNull(row.replay_lag_s),
  }
}

function standbyFinding(standby: Standby): HealthFinding | undefined {
  const { id, name, state, bytes, seconds } = standby
  // A streaming standby that is 90 seconds behind gets a warning, at 700 seconds it is critical.
  // One that is still catching up is reported even with no lag at all.
  if (!exceeds(standby, LATE) && state === 'streaming') return undefined
  return {
    id,
    status: exceeds(standby, VERY_LATE) ? 'crit' : 'warn',
    title: `Standby ${name} is ${state}`,
    evidence: `Replay lag ${timeOr(seconds, 'unknown')}, ${sizeOr(bytes, 'unknown')} behind.`,
  }
}

/**
 * The comparison is strict, so exactly 60 seconds is not yet late.
 */
function exceeds({ bytes, seconds }: Standby, limit: typeof LATE): boolean {
  return (seconds ?? 0) > limit.seconds || (bytes ?? 0) > limit.bytes
}

function tableOf(standbys: readonly Standby[]): HealthTable {
  return {
    columns: [
      { key: 'name', label: 'Standby', width: 200 },
      { key: 'state', label: 'State', width: 110 },
      { key: 'sync', label: 'Sync', width: 90 },
      { key: 'bytes', label: 'Lag (bytes)', align: 'right', width: 120 },
      { key: 'time', label: 'Replay lag', align: 'right', width: 110 },
    ],
    rows: standbys.map(({ name, state, sync, bytes, seconds }) => ({
      name,
      state,
      sync,
      bytes: sizeOr(bytes, '—'),
      time: timeOr(seconds, '—'),
    })),
  }
}

function sizeOr(bytes: number | null, missing: string): string {
  return bytes === null ? missing : sizeText(bytes)
}

function timeOr(seconds: number | null, missing: string): string {
  return seconds === null ? missing : timeText(seconds * 1_000)
}
