// Does a PostgreSQL statement call a function whose effect no transaction holds back: on a file, on another
// server, on the replication, on whoever listens? A read-only transaction lets these through, and a rollback
// does not undo them, so they can only be found by name.

import {
  attributeCalls,
  callsEscapedName,
  hasUnknownCall,
  skeletonsOfCalls,
} from './function-calls'
import { looksLikeWriteSql } from './looks-like-write-sql'
import { skeletonsToJudge, sqlSkeletonWithNames } from './sql-skeleton'
import { isSingleSqlStatement } from './split-statements'
import { tokenize } from './tokenize'

/** A star stands for any ending. */
export const LASTING_FUNCTIONS: readonly string[] = names(`
  lo_export pg_file_write pg_file_unlink pg_file_rename pg_file_sync heap_force_*
  pg_create_* pg_copy_* pg_drop_* pg_replication_slot_advance pg_replication_origin_advance
  pg_logical_slot_get_* pg_logical_emit_message pg_sync_replication_slots
  pg_switch_wal pg_switch_xlog pg_log_standby_snapshot pg_promote pg_wal_replay_* pg_xlog_replay_*
  pg_backup_start pg_backup_stop pg_start_backup pg_stop_backup
  pg_notify pg_stat_reset* pg_stat_statements_reset dblink_exec
  pg_terminate_backend pg_cancel_backend pg_reload_conf pg_rotate_logfile`)

/** These run a text on another server, and may be asked to read there. */
const REMOTE_FUNCTIONS = names('dblink dblink_open dblink_send_query')

/** These run a text here, which the statement may put together from pieces. */
const TEXT_FUNCTIONS = names(
  'query_to_xml* ts_stat ts_rewrite crosstab* connectby xpath_table pgr_*',
)

const LASTING_CALL = callOf(LASTING_FUNCTIONS)
const LASTING_NAME = new RegExp(`^(?:${anyOf(LASTING_FUNCTIONS)})$`)
const REMOTE_CALL = callOf(REMOTE_FUNCTIONS)
const TEXT_CALL = callOf(TEXT_FUNCTIONS)
const TEXT_NAME = new RegExp(`^(?:${anyOf(TEXT_FUNCTIONS)})$`)
const CALL_IN_PIECES = new RegExp(`(${anyOf([...LASTING_FUNCTIONS, ...REMOTE_FUNCTIONS])})\\(`)

/** Returns the name of such a function that the statement calls, or null. */
export function lastingCall(sql: string): string | null {
  const skeletons = [sqlSkeletonWithNames(sql), ...skeletonsToJudge(sql), ...skeletonsOfCalls(sql)]
  const find = (call: RegExp) => skeletons.map((text) => call.exec(text)?.[1]).find(Boolean) ?? null
  const remote = find(REMOTE_CALL)
  return (
    find(LASTING_CALL) ??
    skeletonsOfCalls(sql)
      .flatMap(attributeCalls)
      .find((name) => LASTING_NAME.test(name)) ??
    (remote !== null && !textsRead(sql, REMOTE_FUNCTIONS) ? remote : null) ??
    (find(TEXT_CALL) !== null ? lastingCallInPieces(sql) : null)
  )
}

/**
 * Names the part of a statement that runs SQL put together at run time, which cannot be checked. Null when there is
 * none: a text that is written out, as for `crosstab('SELECT …')`, shows that it reads.
 */
export function runnerOfHiddenSql(sql: string): string | null {
  const skeletons = [sqlSkeletonWithNames(sql), ...skeletonsToJudge(sql), ...skeletonsOfCalls(sql)]
  if (skeletons.some((skeleton) => /^do\b/.test(skeleton))) return 'a DO block'
  const attribute = skeletonsOfCalls(sql)
    .flatMap(attributeCalls)
    .find((name) => TEXT_NAME.test(name))
  const call = skeletons.map((skeleton) => TEXT_CALL.exec(skeleton)?.[1]).find(Boolean)
  const isHidden = call !== undefined && !textsRead(sql, TEXT_FUNCTIONS)
  const hidden = attribute ?? (isHidden ? call : undefined)
  return hidden === undefined ? null : `${hidden}()`
}

/**
 * Also finds a name that is put together from pieces, such as `'lo_' || 'export(…)'`. For statements that run a text.
 */
export function lastingCallInPieces(sql: string): string | null {
  const joined = sql.toLowerCase().replace(/[\s'"|]+/g, '')
  return CALL_IN_PIECES.exec(joined)?.[1] ?? null
}

/** A server may have been told to read escapes in plain texts, too. Others than these only lose their backslash. */
const MAY_SPELL_CODE = /\\[xuU0-7nr'\\]/

/** Whether each text that these functions run is written out in the statement, and only reads. */
function textsRead(sql: string, functions: readonly string[]): boolean {
  const tokens = tokenize(sql) ?? []
  const runsText = new RegExp(`^"?(?:${anyOf(functions)})"?$`, 'i')
  let isFound = false
  for (let index = 0; index < tokens.length; index++) {
    if (!runsText.test(tokens[index]!.text) || tokens[index + 1]?.text !== '(') continue
    isFound = true
    const texts: (string | undefined)[] = []
    for (index += 2; tokens[index]?.text !== ')'; index++) {
      const token = tokens[index]
      if (token?.type === 'string') {
        if (tokens[index - 1]!.type === 'string') return false // carried on in the next line
        if (token.text.startsWith("'") && MAY_SPELL_CODE.test(token.text)) return false
        texts.push(literalText(token.text))
      } else if (!/^(?:,|true|false|\d+)$/.test(token?.lower ?? '')) return false
    }
    // A connection may be named before the text for another server.
    const run =
      functions === REMOTE_FUNCTIONS ? texts.slice(-1) : texts.filter((text) => text !== '')
    if (run.length === 0 || !run.every(reads)) return false
  }
  return isFound
}

function reads(text: string | undefined): boolean {
  return (
    text !== undefined &&
    isSingleSqlStatement(text) &&
    !looksLikeWriteSql(text) &&
    !hasUnknownCall(text) &&
    !callsEscapedName(text) &&
    skeletonsOfCalls(text)
      .flatMap(attributeCalls)
      .every((name) => !LASTING_NAME.test(name) && !TEXT_NAME.test(name))
  )
}

/** What a literal stands for; undefined for one with escapes. */
export function literalText(literal: string): string | undefined {
  if (literal.startsWith("'")) return literal.slice(1, -1).replaceAll("''", "'")
  const tag = /^\$[^$]*\$/.exec(literal)?.[0]
  return tag && literal.slice(tag.length, -tag.length)
}

function names(list: string): string[] {
  return list.trim().split(/\s+/)
}

function anyOf(functions: readonly string[]): string {
  return functions.join('|').replaceAll('*', '\\w{0,60}') // the longest name has 63 characters
}

/** Matches a call of one of the functions, also by its quoted name. */
function callOf(functions: readonly string[]): RegExp {
  return new RegExp(`\\b(${anyOf(functions)})"? ?\\(`)
}
