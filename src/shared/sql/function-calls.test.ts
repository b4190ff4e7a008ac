import { expect, test } from 'vitest'
import {
  createPostgresDatabase,
  runOnPostgres,
  type PostgresServer,
} from '../../../tests/support/servers'
import { hasUnknownCall } from './function-calls'

const EXTENSIONS =
  'pg_trgm unaccent fuzzystrmatch pgcrypto "uuid-ossp" hstore ltree cube earthdistance pgstattuple pgrowlocks'

// PostgreSQL declares as volatile whatever may write, but also what answers differently each time.
const READS_ALTHOUGH_VOLATILE = `
  array_sample array_shuffle bernoulli clock_timestamp current_query currval gen_random_bytes gen_random_uuid
  gen_salt pg_blocking_pids pg_control_checkpoint pg_control_init pg_control_recovery pg_control_system
  pg_current_wal_flush_lsn pg_current_wal_insert_lsn pg_current_wal_lsn pg_database_size pg_get_aios
  pg_get_backend_memory_contexts pg_get_loaded_modules pg_get_multixact_members pg_get_sequence_data
  pg_get_shmem_allocations pg_get_shmem_allocations_numa pg_get_wait_events pg_get_wal_replay_pause_state
  pg_get_wal_resource_managers pg_get_wal_summarizer_state pg_indexes_size pg_is_in_recovery
  pg_is_wal_replay_paused pg_jit_available pg_last_wal_receive_lsn pg_last_wal_replay_lsn
  pg_last_xact_replay_timestamp pg_lock_status pg_notification_queue_usage pg_partition_ancestors
  pg_partition_tree pg_relation_size pg_safe_snapshot_blocking_pids pg_sequence_last_value pg_sleep
  pg_stat_get_backend_io pg_stat_get_backend_wal pg_stat_get_io pg_stat_get_recovery_prefetch
  pg_stat_get_xact_blocks_fetched pg_stat_get_xact_blocks_hit pg_stat_get_xact_function_calls
  pg_stat_get_xact_function_self_time pg_stat_get_xact_function_total_time pg_stat_get_xact_numscans
  pg_stat_get_xact_tuples_deleted pg_stat_get_xact_tuples_fetched pg_stat_get_xact_tuples_hot_updated
  pg_stat_get_xact_tuples_inserted pg_stat_get_xact_tuples_newpage_updated pg_stat_get_xact_tuples_returned
  pg_stat_get_xact_tuples_updated pg_table_size pg_tablespace_size pg_total_relation_size
  pg_xact_commit_timestamp pg_xact_commit_timestamp_origin pg_xact_status pgp_sym_encrypt pgp_sym_encrypt_bytea
  pgrowlocks pgstatindex pgstattuple pgstattuple_approx random random_normal system timeofday timezone
  txid_status uuid_generate_v1 uuid_generate_v1mc uuid_generate_v4 uuidv4 uuidv7
`

test.each<PostgresServer>(['postgres10', 'postgres15', 'postgres18'])(
  'no function that %s declares as writing counts as harmless',
  async (server) => {
    const database = await createPostgresDatabase(server)
    for (const name of EXTENSIONS.split(' ')) {
      await runOnPostgres(server, database, `CREATE EXTENSION ${name}`)
    }
    const functions = await runOnPostgres(
      server,
      database,
      `SELECT DISTINCT proname::text AS name FROM pg_proc WHERE provolatile = 'v'
         AND prorettype <> ALL ('{trigger, event_trigger}'::regtype[]) ORDER BY 1`,
    )
    const reads = new Set(READS_ALTHOUGH_VOLATILE.trim().split(/\s+/))
    const harmless = functions.filter(({ name }) => !hasUnknownCall(`SELECT ${String(name)}(1)`))
    expect(functions.length).toBeGreaterThan(100)
    expect(harmless.map(({ name }) => name).filter((name) => !reads.has(String(name)))).toEqual([])
  },
)

test.each<[string, string, boolean]>([
  ...[
    'SELECT date_bin($$1 h$$, t, now()), count(*) FROM a GROUP BY ROLLUP (1), CUBE (b), GROUPING SETS ((b), ())',
    "SELECT * FROM json_to_recordset('[]') AS x(a int, b numeric(5, 2)), (VALUES (1)) AS t (id)",
    'SELECT pid, pg_blocking_pids(pid) FROM pg_stat_activity WHERE cardinality(pg_blocking_pids(pid)) > 0',
    'SELECT xmlelement(name a, xmlattributes(id)), jsonb_path_query_first(b, $$$.a$$) FROM a TABLESAMPLE SYSTEM (5)',
    "SELECT soundex('a'), encode(digest('a', 'sha256'), 'hex'), pg_get_serial_sequence('a', 'id')",
  ].map((sql): [string, string, boolean] => ['postgres', sql, false]),
  ['postgres', 'SELECT order_total(id) FROM orders', true],
  ['postgres', 'SELECT 1 AS a, clean(1)', true],
  ['postgres', 'SELECT * FROM orders AS o JOIN clean(1) ON true', true],
  ['postgres', 'SELECT public.digest(1)', true],
  ['postgres', 'SELECT to_region(1)', true],
  ['mysql', "SELECT match(a) AGAINST ('b'), inet_aton('10.0.0.1') FROM t FORCE INDEX (i)", false],
  ['mysql', 'SELECT json_clean(1)', true],
  ['clickhouse', "SELECT domain(url), windowFunnel(60)(t, type = 'a') FROM events", false],
  ...['url', 'file', 's3', 'remote', 'mysql', 'executable', 'generateSerialID', 'clean'].map(
    (name): [string, string, boolean] => ['clickhouse', `SELECT * FROM ${name}('x')`, true],
  ),
])('on %s, %s calls something unknown: %s', (engine, sql, isUnknown) => {
  expect(hasUnknownCall(sql, engine)).toBe(isUnknown)
})
