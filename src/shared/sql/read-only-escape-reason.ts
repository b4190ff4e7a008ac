// Could a statement leave a read-only session, or change something although the session is read-only?
// The answer names what is refused, and is null otherwise. Ordinary writes are refused by the server.

import type { SqlEngine } from '../engines/engine-caps'
import { ofEngine } from '../engines/of-engine'
import { clickhouseWriteReason } from './clickhouse-reads'
import { callsEscapedName, hasUnknownCall, isPostgres, skeletonsOfCalls } from './function-calls'
import { mysqlReason } from './mysql-read-only-reason'
import { lastingCall, lastingCallInPieces, literalText } from './lasting-calls'
import { sqlReading } from './sql-reading'
import {
  explainTarget,
  hasInOrder,
  skeletonOf,
  skeletonsToJudge,
  sqlSkeleton,
  sqlSkeletonWithNames,
} from './sql-skeleton'
import { tokenize } from './tokenize'

export function pgReadOnlyEscapeReason(sql: string): string | null {
  return sqlReadOnlyEscapeReason('postgres', sql)
}

export function sqlReadOnlyEscapeReason(engine: string, sql: string): string | null {
  return commonReason(sql, engine) ?? engineReason(sql, engine)
}

const SETTING = 'changing the transaction read-only setting'
const FILES = 'writing files'
const PREPARED = 'a prepared statement' // its text may be put together where no one reads it

function commonReason(sql: string, engine: string): string | null {
  const skeletons = skeletonsToJudge(sql, engine)
  if (engine === 'mysql') skeletons.push(withoutBackslashes(sql))
  const reason = firstReason(skeletons, (skeleton) => skeletonReason(skeleton, sql))
  if (reason !== null) return reason
  if (isPostgres(engine) && callsEscapedName(sql)) return 'a function called by an escaped name'
  const calls = skeletonsOfCalls(sql, engine) // with quoted names
  return calls.some((skeleton) => /\bset_config ?\(/.test(skeleton)) ? 'set_config()' : null
}

function skeletonReason(skeleton: string, sql: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  // Whoever only looks at the setting changes nothing.
  if (has(/\b(default_)?transaction_read_only\b/) && !has(/^(?:show|select)\b[^;]*$/))
    return SETTING
  if (has(/\bread\s+write\b/)) return 'starting a read-write transaction'
  if (has(/\bset_config\s*\(/)) return 'set_config()'
  if (has(/^set\s+(session\s+|local\s+)?(u&)?"/)) return 'setting a quoted parameter'
  if (has(/^reset all\b/)) return 'RESET ALL'
  if (has(/^discard all\b/)) return 'DISCARD ALL'
  if (has(/^reset\s+(u&)?"/)) return 'resetting a quoted parameter'
  if (has(/^do\b/) && (has(/\b(e|u&)''/) || changesSession.test(sql))) {
    return 'a DO block that could change session settings'
  }
  // With this setting off, a backslash lets a string end elsewhere than we read.
  if (has(/^set\b.*\bstandard_conforming_strings\b(?! ?(=|to) ?on\b)/)) {
    return 'changing how strings are read'
  }
  if (has(/^set\b.*\bclient_encoding\b|^set (?:session |local )?names\b/) && !SETS_UTF8.test(sql)) {
    return 'changing how texts are read' // the second byte of a letter may then be a quote
  }
  if (has(/^copy\b.*\bprogram\b/)) return 'running a program on the server'
  if (has(/^copy\b.*\bto ?(e|u&)?''/)) return FILES
  if (has(/^alter system\b/)) return 'changing server settings'
  return null
}

const SETS_UTF8 =
  /\b(?:client_encoding\s*(?:=|\bto\b)|names)\s*(?:'utf-?8(?:mb[34])?'|utf8(?:mb[34])?|default)(?: collate (?:\w+|'\w+'))?[\s;]*$/i

// A block that commits starts its next transaction with settings that it may have changed, by ways
// that its text does not show. And some languages reach everything that the server's account does.
const changesSession =
  /\b(execute|set_config|spi_\w+|commit|rollback|plperlu|plpython\d?u|pltclu|read\s+write)\b|read_only\b/i

/** MySQL may have been told that a backslash is an ordinary character. */
function withoutBackslashes(sql: string): string {
  return skeletonOf(sql, { ...sqlReading('mysql'), backslashes: '' })
}

/** The rules of one engine. They get the statement's skeletons, its skeleton with quoted names, and its own text. */
type EngineRules = (skeletons: readonly string[], named: string, sql: string) => string | null

const rulesOf: Readonly<Record<SqlEngine, EngineRules>> = {
  postgres: (skeletons, _, sql) =>
    firstReason(skeletons, (skeleton) => postgresReason(skeleton, sql)),
  mysql: (_, named, sql) =>
    quotedMysqlSetting(named) ??
    firstReason([sqlSkeleton(sql, 'mysql'), withoutBackslashes(sql)], mysqlReason),
  clickhouse: (_, named, sql) => clickhouseReason(named) ?? clickhouseWriteReason(sql),
  duckdb: (skeletons, named) =>
    firstReason([...skeletons, ...skeletons.map(explainTarget)], (skeleton) =>
      duckdbReason(skeleton, named),
    ),
  sqlite: (skeletons, named) => firstReason(skeletons, (skeleton) => sqliteReason(skeleton, named)),
}

function engineReason(sql: string, engine: string): string | null {
  const named = sqlSkeletonWithNames(sql, engine)
  return ofEngine(rulesOf, engine)?.(skeletonsToJudge(sql, engine), named, sql) ?? null
}

function firstReason(
  skeletons: readonly string[],
  reasonOf: (skeleton: string) => string | null,
): string | null {
  for (const skeleton of skeletons) {
    const reason = reasonOf(skeleton)
    if (reason !== null) return reason
  }
  return null
}

function postgresReason(skeleton: string, sql: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  if (has(/^(commit|rollback) prepared\b/)) return 'finishing a prepared transaction'
  if (has(/^prepare transaction\b/)) return 'PREPARE TRANSACTION' // its locks outlive the session
  if (has(/^notify\b/)) return 'notifying listeners'
  if (has(/^load\b/)) return 'loading a library'
  const maintenance = /^(vacuum|analy[sz]e|cluster|reindex)\b/.exec(skeleton)?.[0]
  if (maintenance) return maintenance.toUpperCase()
  const isBlock = has(/^do\b/)
  if (isBlock && blockCopiesToFile(sql)) return FILES
  const call = isBlock ? lastingCallInPieces(sql) : lastingCall(sql)
  if (call !== null) return `${call}()`
  // The cursor's query runs when the transaction commits, after anyone could look at what it did.
  if (has(/^declare\b.*\bwith hold\b/) && hasUnknownCall(sql)) {
    return 'a cursor WITH HOLD that calls functions'
  }
  return null
}

function blockCopiesToFile(sql: string): boolean {
  const bodies = (tokenize(sql) ?? []).filter(({ type }) => type === 'string')
  return bodies
    .flatMap(({ text }) => sqlSkeleton(literalText(text) ?? '').split(';'))
    .some((statement) => hasInOrder(statement, /\bcopy\b/, /\bto ?(program ?)?(e|u&)?''/))
}

/** The session may have been told that double quotes hold a name (ANSI_QUOTES). */
function quotedMysqlSetting(named: string): string | null {
  return /^set\b.*\b(tx|transaction)_read_only\b/.test(named) ? SETTING : null
}

function clickhouseReason(named: string): string | null {
  const changes =
    /^set\b.*\breadonly\b/.test(named) ||
    hasInOrder(named, /(?<!\. ?["`]?)\bsettings\b/, /\breadonly["`]?\s*=/) // not the table system.settings
  return changes ? 'changing the readonly setting' : null
}

function duckdbReason(skeleton: string, named: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  if (has(/^(copy|export)\b/)) return FILES
  if (has(/^(attach|detach)\b/)) return 'attaching or detaching a database'
  if (has(/^(install|load|force)\b/)) return 'loading an extension'
  if (has(/^(set|reset)\b/)) return 'changing DuckDB settings'
  if (
    /\b(enable_external_access|lock_configuration|allowed_paths|allowed_directories)\b/.test(named)
  ) {
    return 'changing file-access settings'
  }
  if (has(/^pragma\b.*=/)) return 'changing DuckDB settings'
  if (has(/^(prepare|execute)\b/)) return PREPARED
  if (has(/^create (or replace )?persistent\b/)) return FILES // a secret, kept in the home folder
  if (/\benable_logging"? ?\(/.test(named)) return FILES
  return null
}

function sqliteReason(skeleton: string, named: string): string | null {
  // A pragma acts even when it is only explained, and takes its name in quotes of every kind.
  if (
    hasInOrder(named, /\bpragma\b/, /\b(query_only|writable_schema|trusted_schema)\b/) ||
    /\bpragma ([^ ]+ ?\. ?)?''/.test(skeleton)
  ) {
    return 'changing a PRAGMA that controls writes'
  }
  if (/^attach\b/.test(skeleton)) return 'attaching another database'
  if (/\bload_extension["`\]]?\s*\(/.test(named)) return 'loading an extension'
  if (/^vacuum\b.*\binto\b/.test(skeleton)) return FILES
  return null
}
