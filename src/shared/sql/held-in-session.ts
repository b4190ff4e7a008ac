// Which temporary tables, locks and prepared statements does a statement leave in its session, and which does it
// use? They are gone when the connection breaks, and the next UPDATE then finds another table of the same name. A
// pooler hands them to other programs.

import {
  MARIADB_BLOCK,
  partsOfSetStatement,
  runSkeletonWithNames,
  statementsOfBlock,
} from './sql-skeleton'
import { MAKES_ROUTINE } from './session-values'
import { tablesIn } from './tables-in-statement'

export interface Held {
  /**
   * The kind and what it is called there. The same in the statement that gives it up, or the kind alone where that
   * gives up all of it.
   */
  readonly name: string
  readonly isReleased: boolean
}

/** `database`: the one in use, in which MySQL makes a temporary table whose name has none. */
export function heldInSession(sql: string, engine: string, database?: string): readonly Held[] {
  const held = heldAsNamed(sql, engine)
  return held.map((one) => ({ ...one, name: withPlace(one.name, engine, database) }))
}

function heldAsNamed(sql: string, engine: string): readonly Held[] {
  if (engine === 'clickhouse') return [] // each statement has a session of its own
  const whole = skeletonOf(sql, engine).replace(RUNS_IN_PLAN, '')
  const skeleton = partsOfSetStatement(whole)?.statement ?? whole
  const [, made] =
    (engine === 'duckdb' ? MAKES_IN_DUCKDB : MAKES_TABLE).exec(skeleton) ??
    SELECTS_INTO.exec(skeleton) ??
    (engine === 'mysql' ? undefined : MAKES_IN_TEMPORARY.exec(skeleton)) ??
    []
  if (made !== undefined) return /\bon commit drop\b/.test(skeleton) ? [] : [holds('table', made)]
  const [, givesUp, trigger] = OF_TRIGGER.exec(skeleton) ?? []
  if (trigger !== undefined) return [(givesUp ? gives : holds)('trigger', trigger)]
  const [, drops, isType, ofDuckdb] = (engine === 'duckdb' && OF_DUCKDB.exec(skeleton)) || []
  if (ofDuckdb !== undefined) return [(drops ? gives : holds)(isType ? 'type' : 'macro', ofDuckdb)]
  if (DISCARDS.test(skeleton)) return [gives('table')]
  if (MAKES_ROUTINE.test(skeleton)) return [] // whose body runs later
  if (engine === 'postgres' && skeleton.startsWith('do ')) return heldByBlock(sql)
  if (engine === 'mysql' && MARIADB_BLOCK.test(skeleton)) {
    const held = heldBySteps(skeleton, engine).filter(({ name }) => !/^lock\b/.test(name))
    return [...held, ...locksOf(sql, skeleton, engine)]
  }
  const [dropped] = DROPS.exec(skeleton) ?? []
  if (dropped !== undefined) {
    const names = skeleton.slice(dropped.length).replace(/ (?:cascade|restrict)$/, '')
    return names.split(',').map((name) => gives('table', name))
  }
  if (RELEASES_ALL.test(skeleton)) return [gives('lock')]
  if (engine !== 'mysql' && SEEDS.test(skeleton)) return [holds('macro', 'random')]
  const ofMysql = engine === 'mysql' ? heldInMysql(skeleton) : []
  return ofMysql.length > 0 ? ofMysql : locksOf(sql, skeleton, engine)
}

function locksOf(sql: string, skeleton: string, engine: string): Held[] {
  const lock = LOCKS[engine]
  if (!lock?.test(skeleton)) return []
  // A skeleton hides texts, and the keys may be some.
  return [...sql.matchAll(new RegExp(lock, 'gi'))].map(([, releases, key = '']) =>
    releases === undefined ? holds('lock', key) : gives('lock', key),
  )
}

/** Returns the former and the new name, as `heldInSession` names them, where a statement renames one table. */
export function renamedInSession(
  sql: string,
  engine: string,
  database?: string,
): { readonly from: string; readonly to: string } | undefined {
  const [, altered, renamed, to] = RENAMES.exec(skeletonOf(sql, engine)) ?? []
  const from = altered ?? renamed
  if (from === undefined || to === undefined) return undefined
  const isOther = engine !== 'mysql' && /\./.test(from) && !/^(?:pg_)?temp\./.test(from)
  if (isOther) return undefined // only the temporary one is found without a schema
  const named = (table: string) => withPlace(holds('table', table).name, engine, database)
  return { from: named(from), to: named(to) }
}

/** A block of PostgreSQL may make temporary tables on its way. */
function heldByBlock(sql: string): Held[] {
  return heldBySteps(skeletonOf(bodyOfBlock(sql) ?? '', 'postgres'), 'postgres')
}

/** Returns what a DO of PostgreSQL runs. Undefined for any other statement. */
export function bodyOfBlock(sql: string): string | undefined {
  if (!skeletonOf(sql, 'postgres').startsWith('do ')) return undefined
  const [, , body, quoted] = /\$(\w*)\$([^]*)\$\1\$|'((?:[^']|'')*)'/.exec(sql) ?? []
  return body ?? quoted?.replaceAll("''", "'")
}

function heldBySteps(block: string, engine: string): Held[] {
  return statementsOfBlock(block).flatMap((statement) => [...heldAsNamed(statement, engine)])
}

function heldInMysql(skeleton: string): Held[] {
  const [, prepared] = /^prepare (\S+) from\b/.exec(skeleton) ?? []
  if (prepared !== undefined) return [holds('prepared', prepared)]
  const [, given] = /^(?:deallocate|drop) prepare (\S+)/.exec(skeleton) ?? []
  if (given !== undefined) return [gives('prepared', given)]
  if (/^flush .*\bwith read lock$/.test(skeleton)) return [holds('locked', EVERYTHING)]
  const [, tables] = /^lock tables? (.*)/.exec(skeleton) ?? []
  if (tables === undefined && !ENDS_TABLE_LOCKS.test(skeleton)) return []
  const names = tables?.split(',').map((table) => table.trim().split(' ')[0]!) ?? []
  const locked = names.map((name) => holds('locked', name.replace(/^.*\./, '')))
  return [gives('locked'), ...locked] // the next LOCK TABLES gives up the tables of the one before
}

/** Whether a statement uses by its name what another one has left in the session. `database`: the one in use. */
export function usesHeld(name: string, sql: string, engine: string, database?: string): boolean {
  const skeleton = skeletonOf(sql, engine).replace(COMMENTS_ON_COLUMN, 'comment on table $1')
  const kind = name.split(' ', 1)[0]!
  const named = name.slice(kind.length + 1)
  const [, madeIn, inPlace] = (engine === 'mysql' && kind === 'table' && IN_PLACE.exec(named)) || []
  const called = inPlace ?? named
  // Where a database is not known, it may be the same.
  const isThere = (other = database) =>
    madeIn === undefined || other === undefined || other.toLowerCase() === madeIn
  if (kind === 'prepared') return plain(/^execute (\S+)/.exec(skeleton)?.[1] ?? '') === called
  if (kind === 'lock' || kind === 'trigger' || called === EVERYTHING) return false
  const same = heldInSession(sql, engine, database).find(
    (held) => held.name === name || (madeIn !== undefined && held.name === `${kind} ${called}`),
  )
  if (same && (!same.isReleased || DROPS_TEMPORARY.test(skeleton))) return false
  if (kind === 'macro') {
    return [...skeleton.matchAll(CALLS)].some(([, macro]) => plain(macro!) === called)
  }
  if (kind === 'type') {
    return [...skeleton.matchAll(NAMES)].some(
      ({ 0: type, index }) => plain(type) === called && BEFORE_TYPE.test(skeleton.slice(0, index)),
    )
  }
  if (engine === 'sqlite' && MAKES_LASTING_VIEW.test(skeleton)) return false // it finds no temporary table
  if (engine !== 'mysql' && namesByText(called, sql)) return true
  return tablesIn(skeleton, engine).some((table) => {
    const names = table.match(PARTS)!.map(plain)
    if (names.at(-1) !== called) return false
    // MySQL finds the temporary table also where the database is named, others only without a schema of its own.
    if (engine === 'mysql') return isThere(names.at(-2))
    return names.length === 1 || /^(?:pg_)?temp$/.test(names[0]!)
  })
}

/** Whether a statement puts another table in the place of one that it reads: CREATE OR REPLACE TEMP TABLE a AS FROM a. */
export function refinesHeld(name: string, sql: string, engine: string, database?: string): boolean {
  if (!/\bor\s+replace\b/i.test(sql)) return false
  const skeleton = skeletonOf(sql, engine)
  const [made] = /^create or replace .*? as /.exec(skeleton) ?? []
  if (!made || !heldInSession(sql, engine, database).some((held) => held.name === name))
    return false
  return usesHeld(name, skeleton.slice(made.length), engine, database)
}

/** Whether a text stands for the table or the sequence: nextval('goods'), 'goods'::regclass. */
function namesByText(called: string, sql: string): boolean {
  return [...sql.matchAll(NAMED_BY_TEXT)].some(([, ofFunction, ofType, cast]) => {
    const text = (ofFunction ?? ofType ?? cast)!
    const name = text.trim().replace(/"[^"]*"|[^"]+/g, (part) => {
      return part.startsWith('"') ? part.slice(1, -1) : part.toLowerCase()
    })
    return name.replace(/^pg_temp\./, '') === called
  })
}

/**
 * Whether statements that don't name it need it too: nobody can tell for which of them a lock was taken, which a
 * trigger follows, or which come to random() by a default.
 */
export function isHeldForAll(name: string): boolean {
  return /^(?:lock |trigger |macro random$)/.test(name) || name.endsWith(` ${EVERYTHING}`)
}

const TEMPORARY = '(?:local |global )?temp(?:orary)? '
const PART = '(?:"[^"]+"|`[^`]+`|\\[[^\\]]+\\]|[^\\s(),;."`[]+)'
const NAME = `${PART}(?:\\.${PART})*`
const RUNS_IN_PLAN =
  /^explain (?:analyze |verbose |\([^)]*\banaly[sz]e\b[^)]*\) ?)+(?=(?:create|select|with) )/
const TABLE_NAMED = `(?:table|sequence|(?:recursive )?view) (?:if not exists )?(${NAME})`
const MAKES_TABLE = new RegExp(`^create (?:or replace )?${TEMPORARY}${TABLE_NAMED}`)
// The user's files are only read, so whatever is made beside them is gone with the session.
const MAKES_IN_DUCKDB = new RegExp(`^create (?:or replace )?(?:${TEMPORARY})?${TABLE_NAMED}`)
const MAKES_LASTING_VIEW = /^create view (?:if not exists )?(?!temp\.)/
const SELECTS_INTO = new RegExp(`^\\(*(?:select|with)\\b.* into ${TEMPORARY}(?:table )?(${NAME})`)
const MAKES_IN_TEMPORARY = new RegExp(
  `^(?:create (?:or replace |virtual )?(?:table|sequence|view) (?:if not exists )?|(?:select|with)\\b.* into )((?:pg_)?temp\\.${NAME})`,
)
const OF_DUCKDB = new RegExp(
  `^(?:create (?:or replace )?(?:${TEMPORARY})?|(drop) )(?:(type)|(?:macro|function)(?: table)?) (?:if (?:not )?exists )?(${NAME})`,
)
// 'a'::mood, CAST('a' AS mood), CREATE TABLE days (day mood)
const BEFORE_TYPE = /:: ?$|\bcast ?\(.* as $|^create (?:[a-z]+ )*table .*[(,] ?[^\s(),]+ $/
const OF_TRIGGER = new RegExp(
  `^(?:create ${TEMPORARY}|(drop) )trigger (?:if (?:not )?exists )?(${NAME})`,
)
const DISCARDS = /^discard temp/
const DROPS = /^drop (?:temporary )?(?:table|sequence|view) (?:if exists )?/
const DROPS_TEMPORARY = /^drop (?:temporary|(?:table|sequence|view) (?:if exists )?(?:pg_)?temp\.)/
const RENAMES = new RegExp(
  `^(?:alter (?:table|view|sequence) (?:if exists )?(?:only )?(${NAME}) rename(?: to| as)?|rename table (?:if exists )?(${NAME}) to) (${NAME})$`,
)
const IN_PLACE = /^([^.]+)\.(.+)$/s
const COMMENTS_ON_COLUMN = new RegExp(
  `^comment on column (${PART}(?:\\.${PART})?)\\.${PART}(?= is )`,
)
const TEXT = "'([^']*)'"
const NAMED_BY_TEXT = new RegExp(
  `\\b(?:nextval|currval|setval|to_regclass|pg_(?!notify\\b)\\w+)\\s*\\(\\s*${TEXT}|\\bregclass\\s*${TEXT}|${TEXT}(?:::text)?(?:::|\\s+as\\s+)(?:pg_catalog\\.)?regclass\\b`,
  'gi',
)
// From then on random() gives the numbers of this session alone.
const SEEDS = /\bsetseed ?\(|^set (?:session )?seed\b/
const RELEASES_ALL = /\b(?:pg_advisory_unlock_all|release_all_locks) ?\(/
const ENDS_TABLE_LOCKS = /^(?:unlock tables?|start transaction|begin)\b/
const EVERYTHING = '*' // locked by FLUSH TABLES WITH READ LOCK
const LOCKS: Readonly<Record<string, RegExp>> = {
  postgres: /\bpg_(?:try_)?advisory_(un)?lock(?:_shared)?\s?\(([^)]*)/i,
  mysql: /\b(?:get|(release))_lock\s?\(([^),]*)/i,
}
const WORD = '(?:"[^"]*"|`[^`]*`|\\[[^[\\]]*\\]|[\\w$\\u0080-\\uffff]+)'
const PARTS = new RegExp(WORD, 'g')
const NAMES = new RegExp(`${WORD}(?:\\.${WORD})*`, 'g')

const CALLS = new RegExp(`(?<![\\w$\\u0080-\\uffff])(${WORD}) ?\\(`, 'g')

type Kind = 'table' | 'macro' | 'type' | 'trigger' | 'lock' | 'locked' | 'prepared'

function holds(kind: Kind, name: string): Held {
  return { name: `${kind} ${plain(name)}`, isReleased: false }
}

function gives(kind: Kind, name?: string): Held {
  return { name: name === undefined ? kind : `${kind} ${plain(name)}`, isReleased: true }
}

function withPlace(name: string, engine: string, database: string | undefined): string {
  // To MySQL, temp is a database like any other.
  if (engine !== 'mysql') return name.replace(/^(\w+ )(?:pg_)?temp\./, '$1')
  if (!database || !/^table [^.]+$/.test(name)) return name
  return name.replace(' ', ` ${database.toLowerCase()}.`)
}

function skeletonOf(sql: string, engine: string): string {
  const takesTexts = engine === 'sqlite' || engine === 'duckdb'
  const spaced = runSkeletonWithNames(takesTexts ? withQuotedNames(sql) : sql, engine)
  const skeleton = spaced.replace(BLANKS_AROUND_DOT, '.')
  const plainly =
    engine === 'duckdb'
      ? skeleton.replace(OWN_PLACES, '')
      : engine === 'mysql'
        ? skeleton
        : skeleton.replace(QUOTED_TEMPORARY, '$1.')
  return plainly.replace(/;$/, '').trim()
}

/** SQLite and DuckDB take a text for the name of a table where only that can stand: FROM 'goods'. */
function withQuotedNames(sql: string): string {
  return sql.replace(TEXTS, (found, before?: string, name?: string, query?: string) => {
    if (query !== undefined) return ` (${query}) `
    if (before !== undefined) return `${before}"${name}"`
    return ONE_WORD.test(found) ? `"${found.slice(1, -1)}"` : found // DELETE FROM a USING 'goods'
  })
}

const TEXTS =
  /--.*|\/\*[^]*?\*\/|"[^"]*"|(\b(?:from|join|into|update|table|view|exists|to)\s+|\.\s*|\b(?:query_table|table_info)\s*\(\s*)'([^'"]*)'|\bquery\s*\(\s*(?:'|\$\$)([^]*?)(?:'|\$\$)\s*\)|'(?:[^']|'')*'/gi
const ONE_WORD = /^'[\w$]+'$/
const BLANKS_AROUND_DOT = /(?<=[\w"`\]\u0080-\uffff]) ?\. ?(?=["`[a-z_\u0080-\uffff])/g
const QUOTED_TEMPORARY = /["`[]((?:pg_)?temp)["`\]]\./g
// Where DuckDB looks for a temporary table first, even if it is told to look in `main`.
const OWN_PLACES = /(?<![\w".])(?:"?(?:temp|main|memory)"?\.)+(?=[\w"])/g

function plain(name: string): string {
  return name.trim().replace(/["`;[\]]/g, '')
}
