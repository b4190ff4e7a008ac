// May this statement run without the user's consent, for the assistant, an outside AI client or a
// comparison? It must read only, and call no function that acts on the server, on files or on the network.
// Whatever passes runs in a read-only session, so this has to find what such a session lets through.

import {
  attributeCalls,
  callsEscapedName,
  hasSideEffectCall,
  isPostgres,
  skeletonsOfCalls,
} from '../sql/function-calls'
import { LASTING_FUNCTIONS } from '../sql/lasting-calls'
import { looksLikeWriteSql } from '../sql/looks-like-write-sql'
import { EXECUTED_COMMENT, skeletonKeyword } from '../sql/sql-skeleton'

export function isAgentReadSql(sql: string, engine?: string | null): boolean {
  if (looksLikeWriteSql(sql, engine) || hasSideEffectCall(sql, engine)) return false
  // Strings and comments are searched too: a string can be run as SQL, and a comment may end earlier than we think.
  if (POSTGRES_CALL.test(sql.toLowerCase())) return false
  if (isPostgres(engine) && callsEscapedName(sql)) return false
  return skeletonsOfCalls(sql, engine).every(
    (skeleton) =>
      onlyReads(skeleton) &&
      !(isPostgres(engine) && callsUnsafeAttribute(skeleton)) &&
      !(engine === 'clickhouse' && CURLY_QUOTES.test(skeleton)) &&
      !((engine ?? 'duckdb') === 'duckdb' && DUCKDB_FILES_AND_TEXTS.test(skeleton)),
  )
}

/**
 * Whether the engine runs what `isAgentReadSql` allows in a session that can only read. On other
 * engines nothing but that check keeps it from changing data.
 */
export function agentReadSandboxed(engine: string): boolean {
  return ['postgres', 'mysql', 'sqlite', 'clickhouse'].includes(engine)
}

function onlyReads(skeleton: string): boolean {
  if (WRITE_WORDS.test(skeleton) || skeleton.includes(EXECUTED_COMMENT)) return false
  if (UNSAFE_CALL.test(skeleton) || UNREADABLE_CALL.test(skeleton)) return false
  return skeletonKeyword(skeleton) !== 'explain' || !EXPLAINED_CHANGES.test(skeleton)
}

const WRITE_WORDS =
  /\b(?:insert|update|delete|merge|into|nextval|next value for|setval|lastval|pg_stat_reset\w*|for (?:no key )?update|for (?:key )?share|lock in share mode)\b|into (?:outfile|dumpfile)\b/

const EXPLAINED_CHANGES = /\b(?:create|refresh|execute|declare|truncate|drop|alter)\b/

// Plain quoted names have lost their quotes by now. One that still has them holds unusual
// characters, or escapes that may spell any name.
const UNREADABLE_CALL = /"_" ?(?:uescape ?'' ?)?\(/

// ClickHouse also quotes with these. Left outside a string, one of them begins a string that we have missed.
const CURLY_QUOTES = /[\u2018\u2019\u201c\u201d]/

// DuckDB reads a string in the place of a table as the name of a file, and these functions run the text that they get.
const DUCKDB_FILES_AND_TEXTS =
  /\b(?:(?<!distinct )from|join|table|summarize|describe|desc) ?''|\b(?:query|query_table|json_execute_serialized_sql) ?\(/

// A star stands for any ending.
const POSTGRES_FUNCTIONS = [
  ...LASTING_FUNCTIONS,
  ...names(`
    pg_terminate_backend pg_cancel_backend pg_reload_conf pg_rotate_logfile* pg_log_* set_config
    pg_read_* pg_ls_* pg_logdir_ls pg_stat_file pg_file_* lowrite loread
    lo_import lo_export lo_unlink lo_creat lo_create lo_from_bytea lo_get lo_put lo_open lo_close
    pg_sleep* pg_advisory* pg_try_advisory* pg_export_snapshot pg_replication_* pg_logical_slot_*
    query_to_xml* ts_stat ts_rewrite crosstab* connectby xpath_table xslt_process
    dblink* postgres_fdw_disconnect*
    pg_clear_* pg_restore_* pg_import_system_collations pg_extension_config_dump pg_nextoid
    pg_stop_making_pinned_objects binary_upgrade_* pg_truncate_visibility_map
    brin_summarize_* brin_desummarize_* gin_clean_pending_list
    pg_prewarm autoprewarm_* pg_buffercache_evict*
    http_get http_post http_put http_patch http_delete http_head`),
]

const OTHER_FUNCTIONS = names(`
  lo_*
  load_file sleep* benchmark get_lock release_lock release_all_locks is_free_lock is_used_lock
  master_pos_wait source_pos_wait master_gtid_wait wait_for_executed_gtid_set
  wait_until_sql_thread_after_gtids sys_exec sys_eval
  load_extension readfile writefile fts3_tokenizer
  read_* glob parquet_* sniff_csv seq_scan arrow_scan*
  checkpoint force_checkpoint enable_logging disable_logging truncate_duckdb_logs write_log
  enable_profiling disable_profiling *_external_resource register_external_resource_type
  sqlite_scan sqlite_query postgres_scan* postgres_query postgres_execute mysql_scan mysql_query
  mysql_execute
  url urlcluster s3* gcs oss cosn remote remotesecure mysql postgresql mongodb redis ytsaurus
  file filecluster filesystem hdfs* jdbc odbc azureblobstorage* input executable sqlite eval
  iceberg* deltalake* hudi* paimon* catboostevaluate getclienthttpheader
  aigenerate aiclassify aiextract aitranslate aiembed`)

const UNSAFE_FUNCTIONS = [...POSTGRES_FUNCTIONS, ...OTHER_FUNCTIONS]

const UNSAFE_CALL = new RegExp(`\\b(?:${anyOf(UNSAFE_FUNCTIONS)}) ?\\(`)
const POSTGRES_CALL = new RegExp(`\\b(?:${anyOf(POSTGRES_FUNCTIONS)})"?\\s*\\(`)
const UNSAFE_ATTRIBUTE = new RegExp(`^(?:${anyOf(POSTGRES_FUNCTIONS)})$`)

function callsUnsafeAttribute(skeleton: string): boolean {
  return (
    /\. ?u& ?"_"/.test(skeleton) ||
    attributeCalls(skeleton).some((name) => UNSAFE_ATTRIBUTE.test(name))
  )
}

function names(list: string): string[] {
  return list.trim().split(/\s+/)
}

function anyOf(functions: readonly string[]): string {
  return functions.join('|').replaceAll('*', '\\w*')
}
