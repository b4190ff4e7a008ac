// How close is the server to refusing new clients?

import { numberOf } from '../../result/cell-values'
import { percentText } from '../../result/figures'
import type { HealthStatus } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

/**
 * Counts client backends alone, as background processes do not take up these connections. The
 * pattern for idle in transaction also catches the aborted state, while plain idle is matched
 * exactly, so no session is counted in both.
 */
export const connections: PgCheck = {
  id: 'ov-connections',
  title: 'Connections',
  tab: 'overview',
  tile: 'Connections',
  readsSessions: true,
  sql: `SELECT count(*)::int AS used,
  current_setting('max_connections')::int AS max_conn,
  current_setting('superuser_reserved_connections')::int AS reserved,
  count(*) FILTER (WHERE state = 'idle')::int AS idle,
  count(*) FILTER (WHERE state = 'active')::int AS active,
  count(*) FILTER (WHERE state LIKE 'idle in transaction%')::int AS idle_in_txn
FROM pg_stat_activity WHERE backend_type = 'client backend'`,
  interpret([row]) {
    const used = numberOf(row?.used)
    // Ordinary clients cannot use the reserved slots: 100 connections with 3 reserved leave 97, so
    // 78 in use already warn (80.4%) and 93 are critical (95.9%). The lower bound of 1 avoids a
    // division by zero.
    const limit = Math.max(1, numberOf(row?.max_conn, 100) - numberOf(row?.reserved))
    const share = (used / limit) * 100
    const status: HealthStatus = share >= 95 ? 'crit' : share >= 80 ? 'warn' : 'ok'
    const summary = `${used} / ${limit} connections`
    if (status === 'ok') return { status, summary, findings: [] }
    // The arrow function matters: map would otherwise pass the array index as the second argument
    // of numberOf, where a fallback is expected.
    const [active, idle, inTransaction] = [row?.active, row?.idle, row?.idle_in_txn].map((count) =>
      numberOf(count),
    )
    const finding = {
      id: 'connections',
      status,
      title: `${used} of ${limit} connections in use (${percentText(share, 0)})`,
      evidence: `${active} active, ${idle} idle, ${inTransaction} idle in transaction. New clients are refused at the limit.`,
      action: {
        label: 'Use a pooler',
        note: 'Put PgBouncer (transaction mode) in front, close idle clients, or raise max_connections only after checking memory.',
      },
    }
    return { status, summary, findings: [finding] }
  },
}
