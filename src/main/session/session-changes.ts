// What does a statement of the user's openly change in the session itself? A setting with a plain value can be given to
// the next session. A temporary table, a lock and a value that was computed are gone with this one.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { heldInSession } from '../../shared/sql/held-in-session'
import { SET_CONFIG_LASTS } from '../../shared/sql/set-config-lasts'
import { runSkeletonWithNames, skeletonKeyword } from '../../shared/sql/sql-skeleton'
import { changesConnection } from '../../shared/sql/sqlite-pragma'
import type { SentRequest } from '../../shared/protocol/worker-request'
import { userVariables } from './user-variables'

export type SentStatement = Extract<SentRequest, { kind: 'query' }>

/** Something that the session has by the user's doing. */
export interface Possession {
  /** As the user reads it when it is lost: "temporary table goods". The next one of these words takes its place. */
  readonly what: string
  /** By which statements use it. */
  readonly name?: string | undefined
  /** Gives the same to another session. */
  readonly again?: SentStatement | undefined
  readonly isOfPage?: boolean // a role, which the page shows
}

export interface SessionChange extends Possession {
  /** Gives up everything whose words begin like `what`. */
  readonly isReleased?: boolean
  /** It goes wrong where the session has lost that: DROP TABLE goods would mean another, SET @n = @n + 1 gives NULL. */
  readonly needsIt?: boolean | undefined
  /** The words until now. The change is none if the session has nothing of these. */
  readonly formerly?: string | undefined
}

/** What a statement does to the session stands at its beginning. The rest of a long one is data. */
export function headOf(sql: string): string {
  return sql.slice(0, 100_000)
}

export function sessionChanges(
  request: SentStatement,
  engine: ConnectionEngine,
  isInTransaction: boolean,
): readonly SessionChange[] {
  const { params, internal: isOfPage = false } = request
  const again: SentStatement = { kind: 'query', sql: request.sql, params, internal: true }
  const sql = headOf(request.sql)
  const skeleton = runSkeletonWithNames(sql, engine).replace(/ ?;$/, '')
  const held = heldInSession(sql, engine).map(({ kind, name, isReleased, ...how }) => ({
    what: name === undefined ? kind : `${kind} ${name}`,
    name: NOT_NAMED.test(kind) ? undefined : name?.replace(/^.*\./, ''),
    isReleased,
    needsIt: how.mayBeOther,
    formerly: how.formerName === undefined ? undefined : `${kind} ${how.formerName}`,
  }))
  switch (engine) {
    case 'postgres':
      return [...setOnPostgres(sql, skeleton, again, isOfPage), ...held]
    case 'mysql':
      return [...setOnMysql(sql, skeleton, again), ...held]
    case 'sqlite':
      return [...setOnSqlite(sql, skeleton, again, isInTransaction), ...held]
    default:
      return held
  }
}

// Nobody can tell which statements a lock or a trigger is for, and the server itself misses a prepared statement.
const NOT_NAMED = /^(?:lock|prepared statement|temporary trigger)$/

function setOnPostgres(
  sql: string,
  skeleton: string,
  again: SentStatement,
  isOfPage: boolean,
): SessionChange[] {
  if (/^(?:reset|discard) all$/.test(skeleton)) {
    const released = skeleton.startsWith('reset') ? [SETTING] : [SETTING, ROLE, SESSION_USER]
    return [
      ...released.map((what) => ({ what, isReleased: true })),
      { what: 'reset of all settings', again }, // the start-up SQL may have given some
    ]
  }
  const [, name] = SETS_POSTGRES.exec(skeleton) ?? []
  if (name === undefined) return setByFunction(sql, skeleton, again)
  if (NOT_OF_SESSION_POSTGRES.test(skeleton)) return []
  if (name === 'role') return [{ what: ROLE, again, isOfPage }]
  if (name === 'authorization') {
    return [
      { what: ROLE, isReleased: true },
      { what: SESSION_USER, again },
    ]
  }
  // Each time others of the characteristics.
  return [setting(name === 'characteristics' ? skeleton : name, again)]
}

const SETTING = 'setting'
const ROLE = 'role'
const SESSION_USER = 'session user'
const SETS_POSTGRES = /^(?:set|reset) (?:session )*([^\s=]+)/
const NOT_OF_SESSION_POSTGRES = /^set (?:local|transaction|constraints) | from current$/

/** One of the user's own, such as `app.tenant`, is used by its name. */
function setting(name: string, again: SentStatement | undefined): SessionChange {
  return {
    what: `${SETTING} ${name}`,
    name: /^[\w$]+\.[\w$.]+$/.test(name) ? name : undefined,
    again,
  }
}

function setByFunction(sql: string, skeleton: string, again: SentStatement): SessionChange[] {
  const calls = skeleton.match(/\bset_config ?\(/g) ?? []
  if (calls.length === 0 || !LASTS.test(sql)) return []
  const names = [...sql.matchAll(/\bset_config\s*\(\s*'([^']+)'/gi)].map(([, name]) => name!)
  // A value that was computed may be another one by now.
  const repeatable = SETS_TEXTS.test(skeleton) ? again : undefined
  if (names.length !== calls.length) return [setting('of set_config()', repeatable)]
  return names.map((name) => setting(name.toLowerCase(), repeatable))
}

const LASTS = new RegExp(String.raw`\b${SET_CONFIG_LASTS}`, 'i')
const TEXT_SET =
  "(?:pg_catalog\\.)?set_config ?\\( ?'' ?, ?(?:''|null|\\$\\d+) ?, ?(?:false|'') ?\\)(?: as [^\\s,]+)?"
const SETS_TEXTS = new RegExp(`^select ${TEXT_SET}(?: ?, ?${TEXT_SET})*$`)

function setOnMysql(sql: string, skeleton: string, again: SentStatement): SessionChange[] {
  if (skeletonKeyword(skeleton) === 'use') return [{ what: 'database in use', again }]
  const { sets, uses, isPlain, hasSettings } = userVariables(sql)
  const repeatable = isPlain ? again : undefined
  const variables = sets.map((name) => {
    return { what: name, name, again: repeatable, needsIt: uses.includes(name) }
  })
  const isOfSession = hasSettings && /^set /.test(skeleton) && !NOT_OF_SESSION_MYSQL.test(skeleton)
  // One statement may give several, so the next one takes its place only if it gives the same.
  return isOfSession
    ? [setting(skeleton.slice('set '.length), repeatable), ...variables]
    : variables
}

const NOT_OF_SESSION_MYSQL =
  /^set (?:transaction|statement|default role)\b|\b(?:global|persist|persist_only|password)\b/

function setOnSqlite(
  sql: string,
  skeleton: string,
  again: SentStatement,
  isInTransaction: boolean,
): SessionChange[] {
  const verb = skeletonKeyword(skeleton)
  if (verb === 'attach' || verb === 'detach') {
    // A text may be its name, which a skeleton hides.
    const [, database = sql] = LAST_NAME.exec(sql.trim()) ?? []
    const what = `attached database ${database.replace(/["'`[\]]/g, '').toLowerCase()}`
    if (verb === 'detach') return [{ what, isReleased: true }]
    return [{ what, again: ATTACHES_MEMORY.test(sql) ? undefined : again }]
  }
  const pragma = changesConnection(sql, isInTransaction)
  return pragma === undefined ? [] : [setting(pragma, again)]
}

const LAST_NAME =
  /\b(?:as|database|detach)\s+("[^"]*"|'[^']*'|`[^`]*`|\[[^\]]*\]|[^\s"'`[;]+)\s*;?$/i
const ATTACHES_MEMORY = /^\s*attach\s+(?:database\s+)?(?:''|':memory:'|'file:[^']*\bmode=memory)/i // and empty again
