// What does a statement do that a read-only connection to MySQL or MariaDB must not? The server's own protection
// covers tables alone. So only what is known to read, or to concern nothing but the session, is sent.

import {
  EXECUTED_COMMENT,
  MARIADB_BLOCK,
  partsOfSetStatement,
  skeletonKeyword,
} from './sql-skeleton'

/** Returns null for a statement that may run. */
export function mysqlReason(skeleton: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  if (skeleton === '') return null
  if (skeleton.includes(EXECUTED_COMMENT)) return 'a version-specific comment'
  const parts = partsOfSetStatement(skeleton)
  if (parts) return settingsReason(parts.settings) ?? mysqlReason(parts.statement)
  if (has(INTO_FILE)) return 'writing files'
  const keyword = skeletonKeyword(skeleton)
  if (has(LOCKS_ROWS) && !PLANS.test(skeleton)) return 'locking rows'
  if (keyword === 'set') return setReason(skeleton.slice('set '.length))
  if (READS.has(keyword)) return null
  if (ALLOWED.test(skeleton) && !has(/\bread write\b/)) return null
  if (MARIADB_BLOCK.test(skeleton)) return 'a block of statements'
  return keyword.toUpperCase() || 'this statement'
}

/** Whatever stands before it: MySQL takes `\NINTO` and `1e5INTO` for two words. */
export const INTO_FILE = /into (outfile|dumpfile)\b/

const READS = wordSet('select with table values show explain describe desc help')
const PLANS = /^(?:explain|describe|desc)\b(?! analyze\b)/
const LOCKS_ROWS = /\bfor (?:update|share)\b|\block in share mode\b/

// A prepared XA transaction keeps its locks when the session has ended, so XA may only list them.
const ALLOWED = new RegExp(
  `^(?:${[
    'use|call|do|unlock tables?|checksum table|xa recover',
    'begin(?! not atomic)|start transaction|commit|rollback|savepoint|release savepoint',
    'analyze (?:format ?= ?\\S+ )?\\(?(?:select|with|values)',
  ].join('|')})(?![\\w$])`,
)

function setReason(what: string): string | null {
  if (/^(?:session |local )?transaction isolation level [a-z ]+$/.test(what)) return null
  if (/^(?:global |session |local |persist )?transaction\b/.test(what)) {
    return 'changing transaction characteristics'
  }
  if (/^names\b/.test(what)) return null // judged with the other engines'
  if (/^(?:character set|charset)\b/.test(what)) {
    const isUtf8 = /^(?:character set|charset) utf8(?:mb[34])?$/.test(what)
    return isUtf8 ? null : 'changing how texts are read'
  }
  if (/^role\b/.test(what)) return null
  if (/^(?:password|default role|resource group)\b/.test(what)) {
    return `SET ${/^\w+( role| group)?/.exec(what)![0].toUpperCase()}`
  }
  return settingsReason(what)
}

/** Judges `a = 1, @b = concat(1, 2)`. */
function settingsReason(settings: string): string | null {
  const assignments = withoutParentheses(settings).split(',')
  return assignments.map(assignmentReason).find((reason) => reason !== null) ?? null
}

function assignmentReason(assignment: string): string | null {
  if (/^ ?@(?!@)/.test(assignment)) return null // a variable of the user
  if (/\b(?:tx|transaction)_read_only\b/.test(assignment)) {
    return 'changing the transaction read-only setting'
  }
  if (/^ ?(?:session )?character_set_(?:client|connection) ?= ?utf8(?:mb[34])? ?$/.test(assignment))
    return null
  const name = SESSION_VARIABLE.exec(assignment)?.[1]
  if (name === undefined) return 'changing server variables'
  return HARMLESS_VARIABLE.test(name) ? null : `setting ${name}`
}

function withoutParentheses(text: string): string {
  let out = ''
  let depth = 0
  for (const character of text) {
    if (character === '(') depth++
    if (depth === 0) out += character
    if (character === ')') depth--
  }
  return out
}

const SESSION_VARIABLE =
  /^ ?(?:(?:session|local) |@@(?:(?:session|local) ?\. ?)?)?[`"]?([a-z]\w*)[`"]? ?:?=/

// What decides how queries are planned, compared, limited and shown. Others write to the binary log, choose the
// id of a transaction, or change how the server reads the next statement.
const HARMLESS_VARIABLE = new RegExp(
  `^(?:${[
    'autocommit|completion_type|profiling\\w*|time_zone|timestamp|lc_\\w+|explain_\\w+|collation_connection',
    'character_set_results|sql_(?:mode|select_limit|big_selects|safe_updates|notes|warnings|auto_is_null|quote_show_create|buffer_result)',
    'foreign_key_checks|unique_checks|optimizer_\\w+|\\w+_(?:timeout|buffer_size|cache_level|statement_time|execution_time)',
    'max_(?!binlog)\\w+|tmp_\\w+|cte_max_recursion_depth|group_concat_max_len|div_precision_increment|default_week_format',
    'rand_seed[12]|insert_id|last_insert_id|tx_isolation|transaction_isolation|eq_range_index_dive_limit|use_\\w+',
    'innodb_strict_mode|default_(?:tmp_)?storage_engine|windowing_use_high_precision|print_identified_with_as_hex',
    'long_query_time|range_alloc_block_size|query_\\w+|information_schema_stats_expiry|block_encryption_mode|old_mode',
  ].join('|')})$`,
)

function wordSet(words: string): ReadonlySet<string> {
  return new Set(words.split(' '))
}
