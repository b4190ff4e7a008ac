// May this statement run without the user's consent, for the assistant, an outside AI client or a
// comparison? It must read only, and call no function that acts on the server, on files or on the network.

import { looksLikeWriteSql } from '../sql/looks-like-write-sql'
import { skeletonKeyword, skeletonsToJudge, sqlSkeletonWithNames } from '../sql/sql-skeleton'

export function isAgentReadSql(sql: string, engine?: string | null): boolean {
  if (looksLikeWriteSql(sql, engine)) return false
  // A function may also be called by its quoted name.
  const withNames = sqlSkeletonWithNames(sql, engine)
    .replace(/(["`])([a-z_][\w$]*)\1/g, '$2')
    .replace(/"[^"]*"/g, '"_"')
  return [withNames, ...skeletonsToJudge(sql, engine)].every(onlyReads)
}

function onlyReads(skeleton: string): boolean {
  if (WRITE_WORDS.test(skeleton) || UNSAFE_CALLS.test(skeleton)) return false
  if (/\b(?:from|join) ?''/.test(skeleton)) return false // DuckDB reads the file of that name
  return skeletonKeyword(skeleton) !== 'explain' || !EXPLAINED_CHANGES.test(skeleton)
}

const WRITE_WORDS =
  /\b(?:insert|update|delete|merge|into|nextval|setval|lastval|pg_stat_reset\w*|for (?:no key )?update|for (?:key )?share)\b/

const EXPLAINED_CHANGES = /\b(?:create|refresh|execute|declare|truncate|drop|alter)\b/

// A star stands for any ending.
const UNSAFE_FUNCTIONS = `
  pg_terminate_backend pg_cancel_backend pg_reload_conf pg_rotate_logfile pg_promote pg_read_file
  pg_read_binary_file pg_ls_* pg_stat_file pg_file_* pg_sleep* pg_advisory* pg_try_advisory* pg_notify
  pg_switch_wal pg_create_* pg_drop_* pg_replication_* pg_logical_emit_message set_config query_to_xml*
  dblink* lo_* lowrite loread
  read_* glob load_extension readfile writefile
  url urlcluster s3 s3cluster remote remotesecure mysql postgresql mongodb file hdfs jdbc odbc
  azureblobstorage input executable sqlite iceberg deltalake hudi
  load_file sleep* benchmark get_lock release_lock release_all_locks is_free_lock is_used_lock
  master_pos_wait source_pos_wait sys_exec sys_eval`

const UNSAFE_CALLS = new RegExp(
  `\\b(?:${UNSAFE_FUNCTIONS.trim().split(/\s+/).join('|').replaceAll('*', '\\w*')}) ?\\(`,
)
