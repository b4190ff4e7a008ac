// Which routines use or change what a session keeps? Asked when another session has taken its place, since statements
// that run them don't name it themselves.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import { SQLITE } from '../../shared/engines/sql-dialect'
import type { Row } from '../../shared/results/query-result'
import { heldInSession } from '../../shared/sql/held-in-session'
import { sessionValues } from '../../shared/sql/session-values'
import { SET_CONFIG_LASTS } from '../../shared/sql/set-config-lasts'
import {
  dealingWith,
  mayMeanSequence,
  readsFirst,
  routesTo,
  stepsOf,
  type Dealing,
} from './hidden-uses'
import {
  inBody,
  relationsThatCall,
  routinesLike,
  routinesThatName,
  runnersOfNames,
  spellingsOf,
  type Ask,
  type Routine,
} from './routine-texts'
import { HELD, variableName } from './routes'
import type { HiddenRead, SessionSetting, SessionSettings } from './session-settings'
import { textsHandedOver } from './texts-handed-over'

/** Notes which statements use what is lacking without naming it, through routines, triggers and views. */
export async function noteHiddenUses(
  settings: SessionSettings,
  before: readonly SessionSetting[],
  calls: SessionSettings['calls'],
  engine: ConnectionEngine,
  ask: Ask,
): Promise<void> {
  // SQLite takes a path of its own: only its counters are followed, and no table or variable is
  // noted here.
  if (engine === 'sqlite') return noteHiddenCounts(settings, ask)
  const known = new Set(before.map(({ name }) => name))
  const byRoutines = await setByRoutines(calls, engine, ask)
  // What the user set directly keeps its own request; a routine that left the same name does not
  // replace it.
  const added = byRoutines.filter(({ name }) => !known.has(name))
  // This has to come before `settings.lasting` is read below, so that tables left by routines are
  // followed too.
  for (const setting of added) settings.noteLacking(setting)
  if (engine === 'mysql') await noteHiddenReads(settings, [...before, ...added], ask)
  const tables = settings.lasting.flatMap((setting) => {
    // For MySQL the database is cut off, as a routine may name the table without it: `held table
    // shop.goods` is looked for as `goods`.
    const [, called] = /^held (?:table|macro|type) (.*)$/s.exec(setting.name) ?? []
    if (!setting.isLacking || called === undefined) return []
    const table = engine === 'mysql' ? called.replace(/^.*\./, '') : called
    return [{ setting, table: table.toLowerCase() }]
  })
  // A routine can compute the name of a sequence and so never contain it. `nextval(name)` stands
  // for such a call, so the answer depends only on whether the lost statement made a sequence. If
  // one did, routines that contain `nextval` are fetched as well.
  const isSequence = tables.some(({ setting }) =>
    mayMeanSequence(setting.request.sql, 'nextval(name)'),
  )
  const routines = await routinesThatName(
    [...new Set([...tables.map(({ table }) => table), ...(isSequence ? ['nextval'] : [])])],
    engine,
    ask,
  )
  const runners =
    engine === 'postgres'
      ? await runnersOfNames([...new Set(tables.map(({ table }) => table))], ask)
      : undefined
  for (const { setting, table } of tables) {
    const dealing = dealingWith(setting.name, engine)
    // Stays undefined if the routines could not be read. An engine without an entry in
    // `LOOKS_FOR_TABLES` gets an empty list instead, which counts as an answer.
    const readers = routines?.filter(
      (routine) =>
        LOOKS_FOR_TABLES[engine]?.includes(routine.kind) &&
        ((routine.body.includes(table) &&
          !foundItsTables(routine, setting.name) &&
          readsFirst(routine, dealing)) ||
          mayMeanSequence(setting.request.sql, routine.body)),
    )
    // With `dealing.sets`, a caller that makes its own table before it calls a reader does not
    // become a route.
    const usedBy = readers && (await routesTo(readers, engine, ask, dealing.sets))
    // Leaves out the runners that the user has been told of already.
    const untold = runners?.get(table)?.filter((name) => !setting.toldRunners?.includes(name))
    const noted = { ...setting, runners: untold }
    // An empty `usedBy` is a result too: no routine leads to the table. Only undefined, for
    // routines that could not be read or followed, takes the other branch.
    if (usedBy) settings.noteLacking({ ...noted, usedBy })
    else settings.noteLacking({ ...noted, isLacking: false }, true)
  }
}

/**
 * Whether a function of PostgreSQL was bound to its tables when it was made. It may still hand the name of one to
 * another function.
 */
function foundItsTables({ body }: Routine, name: string): boolean {
  // PostgreSQL resolves the names in a BEGIN ATOMIC body when the function is created. `[^;]*`
  // keeps the match ahead of the first semicolon, so the words cannot come from a later statement.
  const isBound =
    name.startsWith(`${HELD}table `) && /^create or replace [^;]*\bbegin atomic\b/.test(body)
  // A name inside a text is looked up only when that text runs, so one such text is enough to
  // count the function as unbound.
  return isBound && textsHandedOver(body, 'postgres').length === 0
}

/** What finds its tables when it runs. Other views have found theirs when they were made. */
const LOOKS_FOR_TABLES: Partial<Record<ConnectionEngine, readonly Routine['kind'][]>> = {
  postgres: ['routine'],
  mysql: ['routine', 'trigger'],
  duckdb: ['routine', 'view'],
}

/** Returns the variables and temporary tables that routines have left which the user called. */
async function setByRoutines(
  calls: SessionSettings['calls'],
  engine: ConnectionEngine,
  ask: Ask,
): Promise<SessionSetting[]> {
  // If the user called nothing, no routine can have left anything, and the server is not asked.
  if (calls.size === 0) return []
  const settings: SessionSetting[] = []
  for (const routine of (await routinesLike(LEAVES, engine, ask)) ?? []) {
    // `LEAVES` is only a rough filter for the server. The body is read here step by step, and a
    // routine that leaves nothing is dropped.
    const left = leftBy(routine, engine)
    if (left.size === 0) continue
    const isCalled = ({ name }: { readonly name: string }) => calls.has(name)
    // A routine that the user called directly needs no search. Otherwise its callers are followed
    // up to one in `calls`; if there is none, or the routes stay unknown, the routine is skipped.
    const callers = isCalled(routine) ? [routine] : await routesTo([routine], engine, ask)
    const caller = callers?.find(isCalled)?.name
    if (caller === undefined) continue
    // The user's own call is kept, even where the routine that left the value lies several calls
    // deeper.
    const request = calls.get(caller)!
    for (const name of left) {
      settings.push({ request, name, leftBy: caller, isRepeatable: false, isOfPage: false })
    }
  }
  return settings
}

/**
 * Goes through the steps in order, so the last one decides: a table that is made and then released
 * is not left, but one released and made again is. Branches are not told apart, and a variable
 * once set stays in the result.
 */
function leftBy({ body, database }: Routine, engine: ConnectionEngine): Set<string> {
  const left = new Set<string>()
  for (const step of stepsOf(body)) {
    for (const variable of sessionValues(step, engine).sets) left.add(variableName(variable))
    for (const { name, isReleased } of heldInSession(step, engine, database)) {
      if (isReleased) left.delete(HELD + name)
      else left.add(HELD + name)
    }
  }
  return left
}

/**
 * The same for variables of MySQL, those included that a trigger or a function may have changed after the user had
 * set them, and for what the server itself notes in the session, such as LAST_INSERT_ID().
 */
async function noteHiddenReads(
  settings: SessionSettings,
  before: readonly SessionSetting[],
  ask: Ask,
): Promise<void> {
  const variables = before.filter(({ name }) => name.startsWith('@'))
  const names = variables.flatMap(({ name }) => spellingsOf(name))
  // One question covers the variables and the server's own notes. Those are asked for only where
  // they can matter: insert ids after a write, the others in a session that replaced another.
  const routines = await routinesThatName(
    [
      ...names,
      ...(settings.hasWritten ? ['last_insert_id', 'identity'] : []),
      ...(settings.isSuccessor ? ['found_rows', 'row_count', 'lastval', 'previous value'] : []),
    ],
    'mysql',
    ask,
  )
  for (const setting of variables) {
    const { name, isRepeatable, isLacking, mayHaveChanged } = setting
    const dealing = dealingWith(name, 'mysql')
    const spelled = inBody(name)
    // Undefined if the routines could not be read, which is not the same as an empty list.
    const named = routines?.filter(({ body }) => body.includes(spelled))
    const changes = named?.some(({ body }) => {
      const [, ...after] = body.split(spelled)
      return after.some((text) => /^[`"']?\s*:?=/.test(text)) || /\binto\s[^;]*@/.test(body)
    })
    // `changes !== false` treats unread routines like ones that change the variable. So a value
    // that may have changed counts as restored only if the routines were read and none of them
    // changes it.
    const isRestored = isRepeatable && !isLacking && !(mayHaveChanged && changes !== false)
    const uses = named?.filter((routine) => readsFirst(routine, dealing))
    // If no routine names the variable, there is no hidden use to note. Unread routines do not
    // stop here, as `named` is then undefined and not empty.
    if (named?.length === 0 || isRestored) continue
    const usedBy = uses && (await routesTo(uses, 'mysql', ask, dealing.sets))
    // When nobody can say which statements use it, the user reads of it before the next one.
    if (usedBy) settings.noteLacking({ ...setting, usedBy })
    else settings.noteLacking({ ...setting, isLacking: false }, true)
  }
  const noted = [...NOTED, ...sequencesIn(routines ?? [])]
  settings.noteHiddenReads(await hiddenReads(noted, routines ?? [], 'mysql', ask))
}

async function hiddenReads(
  noted: readonly Noted[],
  routines: readonly Routine[],
  engine: ConnectionEngine,
  ask: Ask,
): Promise<HiddenRead[]> {
  const reads: HiddenRead[] = []
  // What remains in `dealing` is the pair of `reads` and `sets` that `readsFirst` takes.
  for (const { value, isOfLast = false, ...dealing } of noted) {
    const readers = routines.filter((routine) => readsFirst(routine, dealing))
    if (readers.length === 0) continue
    const usedBy = await routesTo(readers, engine, ask, dealing.sets)
    // The fallback when the callers could not be followed: at least the routines that read the
    // value themselves are known.
    const direct = readers.map(({ name, database }) => ({ name, onChange: false, database }))
    reads.push({ value, isOfLast, usedBy: usedBy ?? direct })
  }
  return reads
}

/** The same for what SQLite notes: the row that was inserted last, and how many were changed. */
async function noteHiddenCounts(settings: SessionSettings, ask: Ask): Promise<void> {
  // Without a write in the session, there is no insert or change for a trigger to ask about.
  if (!settings.hasWritten) return
  const databases = await ask(`SELECT name FROM pragma_database_list WHERE name <> 'temp'`)
  // Each database has a schema table of its own, so every question is put to each of them in turn
  // and the rows are joined.
  const askEach: Ask = async (sql, params) => {
    const rows: Row[] = []
    for (const [name] of databases) {
      const schema = SQLITE.qualify(String(name), 'sqlite_schema')
      // The replacement is a function because a `$` in a database name would have a special
      // meaning in a replacement string.
      const inSchema = sql.replace('sqlite_schema', () => schema)
      rows.push(...(await ask(inSchema, params)))
    }
    return rows
  }
  const found = await routinesThatName(['last_insert_rowid', 'changes'], 'sqlite', askEach)
  const routines = (found ?? []).map((routine) => {
    // CASE in SQLite is an expression that closes with a bare END, at which `stepsOf` does not
    // split. Left in, it would raise the depth in `readsFirst` for good, and a later ELSE would
    // make it forget that a value was already set.
    return { ...routine, body: routine.body.replace(OF_EXPRESSION, ' ') }
  })
  settings.noteHiddenReads(await hiddenReads(COUNTED, routines, 'sqlite', askEach))
}

const OF_EXPRESSION = /\b(?:case|then|else)\b/g // a trigger of SQLite has no other branches

/**
 * Runs on the server, hence the POSIX classes. `@[^@]` passes over system variables, which begin
 * with `@@`.
 */
const LEAVES =
  'set[[:space:]]+@[^@]|@[^@]+:=|into[[:space:]]+@|create[[:space:]]+((local|global)[[:space:]]+)?temp'

/** What the server itself notes of the statements in a session. */
interface Noted extends Dealing {
  readonly value: string
  /**
   * Marks a value that tells only of the statement just before, so that the next one replaces it.
   */
  readonly isOfLast?: boolean
}

const NOTED: readonly Noted[] = [
  {
    value: 'last_insert_id()',
    // Only empty parentheses count: with an argument, LAST_INSERT_ID returns that argument and not
    // the noted number.
    reads: (statement) =>
      /\blast_insert_id\s*\(\s*\)|@@(?:session\.|local\.)?(?:identity|last_insert_id)\b/.test(
        statement,
      ),
    sets: (statement) => /^(?:insert|replace)\b/.test(statement), // to which the server gives a newer number
  },
  {
    value: 'found_rows()',
    isOfLast: true,
    // `readsFirst` asks `reads` before `sets`, so `select found_rows()` counts as a read although
    // it also begins with SELECT.
    reads: (statement) => /\bfound_rows\s*\(\s*\)/.test(statement),
    sets: (statement) => /^(?:\(*\s*select|with|open|call|execute)\b/.test(statement),
  },
  {
    value: 'row_count()',
    isOfLast: true,
    reads: (statement) => /\brow_count\s*\(\s*\)/.test(statement),
    sets: (statement) =>
      /^(?:\(*\s*select|with|insert|replace|update|delete|load|truncate|create|alter|drop|call|execute)\b/.test(
        statement,
      ),
  },
]

const COUNTED: readonly Noted[] = [
  {
    value: 'last_insert_rowid()',
    // After an INSERT, a trigger finds the row that has set it off.
    reads: (statement) =>
      /\blast_insert_rowid\s*\(\s*\)/.test(statement) && !AFTER_INSERT.test(statement),
    // The head of an AFTER INSERT trigger is its first step. Counting that as setting the value
    // ends the search in `readsFirst` before the statements of the trigger are looked at.
    sets: (statement) => /^(?:insert|replace)\b/.test(statement) || AFTER_INSERT.test(statement),
  },
  {
    value: 'changes()',
    isOfLast: true,
    reads: (statement) => /\b(?:total_)?changes\s*\(\s*\)/.test(statement),
    sets: (statement) => /^(?:insert|replace|update|delete)\b/.test(statement),
  },
]
const AFTER_INSERT = /^create\s[^(]*\safter\s+insert\s+on\b/

/** Returns the last numbers of sequences that routines read. */
function sequencesIn(routines: readonly Routine[]): Noted[] {
  // Keyed by the expression, so a sequence that several routines read is noted once.
  const found = new Map<string, Noted>()
  for (const { body, database: home } of routines) {
    for (const [, called, named] of body.matchAll(LAST_OF_SEQUENCE)) {
      // Adds the database of the routine to a bare name. `lastval(goods_seq)` in a routine of
      // `shop` becomes `shop.goods_seq`, and its value is read by lastval(`shop`.`goods_seq`).
      const inDatabase = (sequence: string, database?: string) => {
        const name = sequence.replace(/[`\s]/g, '')
        return name.includes('.') || database === undefined ? name : `${database}.${name}`
      }
      const sequence = inDatabase((called ?? named)!, home)
      // The name is completed with the database of the statement at hand, so a bare `goods_seq` in
      // another database is not taken for this one.
      const isNamed = (pattern: RegExp) => (statement: string, database?: string) =>
        [...statement.matchAll(pattern)].some(
          ([, one, other]) => inDatabase((one ?? other)!, database) === sequence,
        )
      const value = `lastval(${sequence.replace(/[^.]+/g, '`$&`')})`
      found.set(value, { value, reads: isNamed(LAST_OF_SEQUENCE), sets: isNamed(NEXT_OF_SEQUENCE) })
    }
  }
  return [...found.values()]
}

/**
 * The call fills the first group and the standard form the second, hence `called ?? named`.
 * `matchAll` works on a copy of the pattern, so the global flag carries no position from one
 * statement to the next.
 */
const LAST_OF_SEQUENCE = /\blastval\s*\(([^()]+)\)|\bprevious\s+value\s+for\s+([^\s,;()]+)/g
const NEXT_OF_SEQUENCE = /\bnextval\s*\(([^()]+)\)|\bnext\s+value\s+for\s+([^\s,;()]+)/g

/** Notes the routines that have left settings, temporary tables or locks in the session before. */
export async function noteHiddenSettings(
  settings: SessionSettings,
  { calls, reads }: SessionSettings,
  engine: ConnectionEngine,
  ask: Ask,
): Promise<void> {
  const keeps = KEEPS_IN_SESSION[engine]
  if (engine === 'postgres' && keeps) {
    // Calls are spread last, so for a name in both maps the request of the call is kept.
    const requests = new Map([...reads, ...calls])
    for (const name of await relationsThatCall(keeps, [...requests.keys()], ask)) {
      settings.noteLackingCall(name, requests.get(name)!)
    }
  }
  if (calls.size === 0 || !keeps) return
  const named = await routinesLike(keeps, engine, ask)
  // The pattern that the server searched by is used again here, on bodies without what they give
  // back. `\m` and `\M`, the word bounds of PostgreSQL, both become `\b`. Anything added to
  // `KEEPS_IN_SESSION` has to survive this translation.
  const leaves = new RegExp(keeps.replaceAll('[[:space:]]', String.raw`\s`).replace(/\\m/gi, '\\b'))
  const keepers = named?.filter(({ body }) => leaves.test(withoutOwn(body)))
  const found = keepers && (await routesTo(keepers, engine, ask))
  if (!found) {
    // If the routines or their callers are unknown, the last entry of `calls` stands for them all.
    // There is one, as an empty map has returned above.
    const [name, request] = [...calls].at(-1)!
    settings.noteLackingCall(name, request)
  }
  // Routes that the user never called have no request and are passed over.
  for (const { name } of found ?? []) {
    const request = calls.get(name)
    if (request) settings.noteLackingCall(name, request)
  }
}

/** Returns the body of a routine without what that gives back itself: tables that it drops at its end, and locks. */
function withoutOwn(body: string): string {
  return body
    .replace(MAKES_TEMPORARY, (made, table: string, at: number) => {
      // Only a DROP after the point where the table is made counts. `drop table a, b` is split
      // into words, so both `a` and `b` are found. The blank that replaces the match keeps the
      // patterns for temporary tables from matching there.
      const dropped = body.slice(at).match(DROPS_TABLES)?.join(' ') ?? ''
      return dropped.split(/[\s.,]+/).includes(table) ? ' ' : made
    })
    .replace(TAKES_LOCK, (taken, at: number) => (GIVES_LOCK.test(body.slice(at)) ? ' ' : taken))
}

const MAKES_TEMPORARY = /\btemp(?:orary)?\s+table\s+(?:if\s+not\s+exists\s+)?([\w$"]+)/g
const DROPS_TABLES = /\bdrop\s+(?:temporary\s+)?table\s[^;]+/g
const TAKES_LOCK = /\b(?:pg_(?:try_)?advisory|get)_lock/g
const GIVES_LOCK = /_unlock|\brelease_lock/

/**
 * Kept as text because the server searches by it too. SET LOCAL ends with the transaction in
 * PostgreSQL and is left out there, while in MySQL it means the same as SET SESSION and is
 * included. A temporary table with ON COMMIT DROP does not outlive its transaction either.
 */
const KEEPS_IN_SESSION: Readonly<Record<string, string>> = {
  postgres: [
    String.raw`\m${SET_CONFIG_LASTS}`,
    String.raw`\msetseed\s*\(`,
    String.raw`(^|;|\m(begin|then|else|loop))\s*set\s+(?!local\M)`,
    String.raw`\mupdate\s+(pg_catalog\.)?pg_settings\M`,
    String.raw`\mcreate\s+((local|global)\s+)?temp(orary)?\s+(table|view|sequence)(?![^;]*\mon\s+commit\s+drop)`,
    String.raw`\mpg_(try_)?advisory_lock`,
  ].join('|'),
  mysql: String.raw`set[[:space:]]+(session[[:space:]]|local[[:space:]]|@@|sql_mode|time_zone|foreign_key_checks|autocommit)|get_lock[[:space:]]*\(`,
}
