// Could a statement leave a read-only session, or change something although the session is read-only?
// The answer names what is refused, and is null otherwise. Ordinary writes are refused by the server.

import { sqlReading } from './sql-reading'
import {
  EXECUTED_COMMENT,
  explainTarget,
  hasInOrder,
  skeletonOf,
  skeletonsToJudge,
  sqlSkeletonWithNames,
} from './sql-skeleton'

export function pgReadOnlyEscapeReason(sql: string): string | null {
  return commonReason(sql, 'postgres')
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
  return /"set_config" ?\(/.test(sqlSkeletonWithNames(sql, engine)) ? 'set_config()' : null
}

function skeletonReason(skeleton: string, sql: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  if (has(/\b(default_)?transaction_read_only\b/)) return SETTING
  if (has(/\bread\s+write\b/)) return 'starting a read-write transaction'
  if (has(/\bset_config\s*\(/)) return 'set_config()'
  if (has(/\bu&"_" ?(uescape '' ?)?\(/)) return 'a function called by an escaped name'
  if (has(/^set\s+(session\s+|local\s+)?(u&)?"/)) return 'setting a quoted parameter'
  if (has(/^reset all\b/)) return 'RESET ALL'
  if (has(/^discard all\b/)) return 'DISCARD ALL'
  if (has(/^reset\s+(u&)?"/)) return 'resetting a quoted parameter'
  if (has(/^do\b/) && (has(/\b(e|u&)''/) || changesSession.test(sql))) {
    return 'a DO block that could change session settings'
  }
  // With it off, a backslash lets a string end elsewhere than we read.
  if (has(/^set\b.*\bstandard_conforming_strings\b(?! ?(=|to) ?on\b)/)) {
    return 'changing how strings are read'
  }
  if (has(/^copy\b.*\bprogram\b/)) return 'running a program on the server'
  if (has(/^copy\b.*\bto ?(e|u&)?''/)) return FILES
  if (has(/^alter system\b/)) return 'changing server settings'
  return null
}

// A block that commits starts its next transaction with settings that it may have changed, by ways
// that its text does not show.
const changesSession =
  /\b(execute|set_config|(spi_)?(commit|rollback))\b|read_only\b|\bread\s+write\b/i

/** MySQL may have been told that a backslash is an ordinary character. */
function withoutBackslashes(sql: string): string {
  return skeletonOf(sql, { ...sqlReading('mysql'), backslashes: '' })
}

function engineReason(sql: string, engine: string): string | null {
  const named = sqlSkeletonWithNames(sql, engine)
  const skeletons = skeletonsToJudge(sql, engine)
  switch (engine) {
    case 'mysql':
      return firstReason([...skeletons, withoutBackslashes(sql)], mysqlReason)
    case 'clickhouse':
      return clickhouseReason(named)
    case 'duckdb':
      return firstReason([...skeletons, ...skeletons.map(explainTarget)], (skeleton) =>
        duckdbReason(skeleton, named),
      )
    case 'sqlite':
      return firstReason(skeletons, (skeleton) => sqliteReason(skeleton, named))
    default:
      return null
  }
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

function mysqlReason(skeleton: string): string | null {
  const has = (words: RegExp) => words.test(skeleton)
  if (skeleton.includes(EXECUTED_COMMENT)) return 'a version-specific comment'
  if (has(/\btx_read_only\b/)) return SETTING
  if (has(/^set\s+(global\s+|session\s+|persist\s+)?transaction\b/)) {
    return 'changing transaction characteristics'
  }
  if (has(/^set\b.*\b(global|persist|persist_only)\b/)) return 'changing server variables'
  if (has(/^(prepare|execute)\b|\bexecute immediate\b/)) return PREPARED
  if (has(/\binto (outfile|dumpfile)\b/)) return FILES
  if (has(/^(change|purge|reset (master|slave|replica))\b/)) return 'changing replication'
  return null
}

function clickhouseReason(named: string): string | null {
  const changes =
    /^set\b.*\breadonly\b/.test(named) || hasInOrder(named, /\bsettings\b/, /\breadonly["`]?\s*=/)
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
