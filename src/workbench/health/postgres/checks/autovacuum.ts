// Does the server clean up by itself, and has it workers left for it?

import { numberOf, numberOrNull, type CheckRow } from '../../result/cell-values'
import type { HealthFinding } from '../../result/health-result'
import type { PgCheck } from '../pg-check'

export const autovacuum: PgCheck = {
  id: 'maint-autovacuum',
  title: 'Autovacuum',
  tab: 'maintenance',
  tile: 'Autovacuum',
  // A role that sees only its own sessions would count no workers at all.
  sql: `SELECT current_setting('autovacuum') AS enabled, current_setting('track_counts') AS track_counts,
  current_setting('autovacuum_max_workers')::int AS max_workers,
  CASE WHEN pg_has_role('pg_read_all_stats', 'USAGE') THEN
    (SELECT count(*)::int FROM pg_stat_activity WHERE backend_type = 'autovacuum worker')
  END AS running`,
  interpret([row]) {
    // No row means that nothing was measured, which must not be shown as healthy.
    if (!row) return { status: 'unknown', summary: 'No data', findings: [] }
    // A wrong setting hides the question of busy workers: with autovacuum off, their number says
    // little. At most one finding is reported.
    const finding = settingFinding(row) ?? workersFinding(row)
    // Null stands for a count that this role may not see, and is kept apart from a true 0, which
    // reads as "0/3 workers busy".
    const running = numberOrNull(row.running)
    const busy =
      running === null
        ? 'workers hidden (needs pg_monitor)'
        : `${running}/${numberOf(row.max_workers)} workers busy`
    return {
      status: finding?.status ?? 'ok',
      summary: row.enabled === 'on' ? `On, ${busy}` : 'Autovacuum is off',
      findings: finding ? [finding] : [],
    }
  },
}

function settingFinding(row: CheckRow): HealthFinding | undefined {
  // ALTER SYSTEM only writes the setting to a file, so the reload has to follow before it takes
  // effect. The reason query is true as long as the setting is still not on, that is, while the
  // action has a purpose. The name goes into the SQL as it stands, so pass only literal setting
  // names.
  const turnOn = (setting: string) => ({
    label: `Enable ${setting}`,
    sql: `ALTER SYSTEM SET ${setting} = on;\nSELECT pg_catalog.pg_reload_conf();`,
    reason: `SELECT current_setting('${setting}') <> 'on'`,
  })
  if (row.enabled !== 'on') {
    return {
      id: 'autovacuum-off',
      status: 'crit',
      title: 'Autovacuum is off',
      evidence:
        'autovacuum = off: dead tuples and old transaction IDs accumulate until a manual VACUUM.',
      action: turnOn('autovacuum'),
    }
  }
  // Checked second, because autovacuum being off is the more direct cause. Both settings are
  // needed: without track_counts the server does not learn which tables have changed.
  if (row.track_counts === 'on') return undefined
  return {
    id: 'track-counts-off',
    status: 'crit',
    title: 'track_counts is off, autovacuum cannot work',
    evidence: 'Autovacuum relies on the statistics collector to know which tables changed.',
    action: turnOn('track_counts'),
  }
}

function workersFinding(row: CheckRow): HealthFinding | undefined {
  const running = numberOf(row.running)
  const most = numberOf(row.max_workers)
  // With a maximum of 3, two running workers give no finding and three give a warning. A maximum
  // of 0 is left out first, since 0 of 0 would otherwise count as fully busy.
  if (most === 0 || running < most) return undefined
  return {
    id: 'autovacuum-saturated',
    status: 'warn',
    title: 'All autovacuum workers are busy',
    evidence: `${running} of ${most} workers running; tables may wait for a free worker. Consider raising autovacuum_max_workers or the cost limit.`,
  }
}
