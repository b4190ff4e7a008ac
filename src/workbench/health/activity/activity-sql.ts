// Reads every client session of the server, and whom it waits for.
//
// pg_blocking_pids locks the server's whole lock table, so it is called only for sessions that wait for a
// lock, or that hide their state from this role. It reports a prepared transaction as process 0. Which one
// that is can only be seen from the locks that it holds, among them the one on its own transaction.

import { MOMENT_COLUMNS } from './same-session'

const LONGEST_CHARACTER_BYTES = 4 // the server never cuts a character in two

export const ACTIVITY_SQL = `
SELECT a.pid, a.state, a.usename AS "user", a.datname AS database, a.application_name,
  host(a.client_addr) AS client_addr, a.wait_event_type, a.wait_event, a.query,
  octet_length(a.query) >= (
    SELECT setting::int FROM pg_settings WHERE name = 'track_activity_query_size'
  ) - ${LONGEST_CHARACTER_BYTES} AS is_cut,
  ${sinceMs(`CASE WHEN a.state = 'active' THEN a.query_start END`)} AS duration_ms,
  ${sinceMs('a.state_change')} AS state_ms,
  ${MOMENT_COLUMNS}, a.pid = pg_backend_pid() AS is_current,
  array_to_string(blockers.pids, ',') AS blocked_by,
  CASE WHEN 0 = ANY (blockers.pids) THEN (
    SELECT json_agg(DISTINCT jsonb_build_object(
      'gid', x.gid, 'owner', x.owner, 'database', x.database,
      'ageMs', (extract(epoch FROM now() - x.prepared) * 1000)::float8))::text
    FROM pg_locks wanted
    JOIN pg_locks held ON held.pid IS NULL AND held.granted
      AND ${lockedObject('held')} IS NOT DISTINCT FROM ${lockedObject('wanted')}
      AND CASE wanted.mode
        WHEN 'AccessShareLock' THEN held.mode = 'AccessExclusiveLock'
        WHEN 'RowShareLock' THEN held.mode IN ('ExclusiveLock', 'AccessExclusiveLock')
        WHEN 'RowExclusiveLock' THEN held.mode IN
          ('ShareLock', 'ShareRowExclusiveLock', 'ExclusiveLock', 'AccessExclusiveLock')
        WHEN 'ShareUpdateExclusiveLock' THEN held.mode NOT IN
          ('AccessShareLock', 'RowShareLock', 'RowExclusiveLock')
        WHEN 'ShareLock' THEN held.mode NOT IN ('AccessShareLock', 'RowShareLock', 'ShareLock')
        WHEN 'ShareRowExclusiveLock' THEN held.mode NOT IN ('AccessShareLock', 'RowShareLock')
        WHEN 'ExclusiveLock' THEN held.mode <> 'AccessShareLock'
        ELSE true
      END
    JOIN pg_locks own ON own.pid IS NULL AND own.virtualtransaction = held.virtualtransaction
    JOIN pg_prepared_xacts x ON x.transaction = own.transactionid
    WHERE wanted.pid = a.pid AND NOT wanted.granted
  ) END AS prepared,
  pg_has_role('pg_read_all_stats', 'USAGE') AS can_see_all
FROM pg_stat_activity a
CROSS JOIN LATERAL (
  SELECT CASE WHEN a.wait_event_type = 'Lock' OR a.state IS NULL THEN pg_blocking_pids(a.pid) END AS pids
  OFFSET 0
) blockers
WHERE a.backend_type = 'client backend'
ORDER BY duration_ms DESC NULLS LAST, a.query_start DESC NULLS LAST, a.pid`

function sinceMs(moment: string): string {
  return `(extract(epoch FROM clock_timestamp() - ${moment}) * 1000)::float8`
}

function lockedObject(lock: string): string {
  const parts =
    'locktype database relation page tuple virtualxid transactionid classid objid objsubid'
  return `(${parts.replace(/\w+/g, (part) => `${lock}.${part}`).replaceAll(' ', ', ')})`
}
