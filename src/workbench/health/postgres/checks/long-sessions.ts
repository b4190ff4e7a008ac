// Which sessions have been running, or idle in a transaction, for too long? Their old snapshots keep vacuum
// from cleaning up, and their locks hold up everyone else.

import { endingSql, momentsOf, MOMENT_COLUMNS } from '../../activity/same-session'
import { numberOf, textOf, type CheckRow } from '../../result/cell-values'
import { timeText } from '../../result/figures'
import { worstStatus, type HealthFinding } from '../../result/health-result'
import { redactedLine } from '../../statements/redacted-line'
import type { PgCheck } from '../pg-check'

/**
 * The limits reach the query as $1 and $2, so their order in `params` matters. They decide what is
 * listed at all; how bad it is gets decided in `sessionFinding`.
 */
const LONG_QUERY_SECONDS = 300
const LONG_IDLE_SECONDS = 60

export const longSessions: PgCheck = {
  id: 'ov-sessions',
  title: 'Long-running and idle-in-transaction sessions',
  tab: 'overview',
  tile: 'Long sessions',
  isFirst: true,
  readsSessions: true,
  params: [LONG_QUERY_SECONDS, LONG_IDLE_SECONDS],
  sql: `SELECT pid, usename AS user_name, datname, state, application_name, left(query, 400) AS query,
  ${MOMENT_COLUMNS},
  extract(epoch FROM clock_timestamp() -
    CASE WHEN state = 'active' THEN query_start ELSE state_change END)::float8 AS age_s
FROM pg_stat_activity
WHERE backend_type = 'client backend' AND pid <> pg_backend_pid() AND (
  state = 'active' AND clock_timestamp() - query_start > make_interval(secs => $1::int)
  OR state LIKE 'idle in transaction%'
    AND clock_timestamp() - state_change > make_interval(secs => $2::int))
ORDER BY age_s DESC LIMIT 50`,
  // The query returns at most 50 rows, the oldest first, so the number in the summary stops at 50
  // too.
  interpret(rows) {
    const findings = rows.map(sessionFinding)
    const summary =
      findings.length > 0 ? `${findings.length} long / idle-in-txn` : 'No long sessions'
    return { status: worstStatus(findings), summary, findings }
  },
}

/**
 * Takes for granted that the query has already applied the limits: a row becomes a warning at
 * least, however small its age.
 */
function sessionFinding(row: CheckRow): HealthFinding {
  const pid = numberOf(row.pid)
  // The moment of the last state change goes into the ending statement beside the pid. A session
  // that has moved on since the check, even into another transaction, is then left alone.
  const { state_change } = momentsOf(row)
  const seconds = numberOf(row.age_s)
  const age = timeText(seconds * 1_000)
  // The prefix also covers 'idle in transaction (aborted)', just as LIKE does in the query.
  const isIdle = textOf(row.state).startsWith('idle in transaction')
  const who = `pid ${pid} (${textOf(row.user_name)})`
  const where = `${textOf(row.application_name) || 'unknown app'} on ${textOf(row.datname)}.`
  const statement = redactedLine(textOf(row.query)).slice(0, 200)
  // An idle transaction is critical from 600 seconds, a running query from 1,800: at 700 seconds
  // the first is 'crit' and the second still 'warn'. The idle session is terminated, because it
  // has no running query to cancel; the active one loses its query but keeps its connection.
  return isIdle
    ? {
        id: `sess:${pid}`,
        status: seconds >= 600 ? 'crit' : 'warn',
        title: `${who} idle in transaction for ${age}`,
        evidence: `${where} It holds locks and an old snapshot, which blocks vacuum and DDL.`,
        statement,
        action: {
          label: 'Terminate session',
          sql: `${endingSql('terminate', pid, { state_change })};`,
          destructive: true,
        },
      }
    : {
        id: `sess:${pid}`,
        status: seconds >= 1_800 ? 'crit' : 'warn',
        title: `${who} has run a query for ${age}`,
        evidence: where,
        statement,
        action: {
          label: 'Cancel query',
          sql: `${endingSql('cancel', pid, { state_change })};`,
          destructive: true,
        },
      }
}
