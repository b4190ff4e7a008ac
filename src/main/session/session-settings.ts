// What has the user set in the open session? USE and SET are sent again when its connection broke and another
// session takes its place: the next UPDATE would otherwise change the table of another database. What cannot be
// restored, such as a temporary table, is known to be lacking, and a statement that uses it is not sent.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import {
  heldInSession,
  isHeldForAll,
  refinesHeld,
  renamedInSession,
  usesHeld,
} from '../../shared/sql/held-in-session'
import { sessionValues } from '../../shared/sql/session-values'
import { SET_CONFIG_LASTS } from '../../shared/sql/set-config-lasts'
import { isSetRoleSql } from '../../shared/sql/set-role-sql'
import {
  leadingKeyword,
  runSkeletonWithNames,
  skeletonKeyword,
  sqlSkeleton,
} from '../../shared/sql/sql-skeleton'
import { changesConnection } from '../../shared/sql/sqlite-pragma'
import { isReplaySafeSql } from '../connections/replay-safe-sql'
import type { SentRequest } from './database-session'
import { comesToHeld, givenComputedNames, mayMeanSequence } from './hidden-uses'
import { HELD, namesRoute, variableName, type Route } from './routes'

export interface SessionSetting {
  readonly request: Extract<SentRequest, { kind: 'query' }>
  /** A later one with the same name takes its place. */
  readonly name: string
  /**
   * Whether the statement may be sent again. One that may not would set another value the second
   * time, or do more than set one.
   */
  readonly isRepeatable: boolean
  readonly isOfPage: boolean // a role, which the page shows
  /** A table that was dropped, or a lock that was given back: nothing is left to restore. */
  readonly isReleased?: boolean
  /** The session before had it, and this one has not. */
  readonly isLacking?: boolean
  /**
   * It matters to statements that don't name it, so the next one is refused. `anybody`: one of the page's own reads
   * too, which may be all that the user looks at.
   */
  readonly untold?: 'anybody' | 'user' | undefined
  readonly isTold?: boolean // the user has read that it is lacking
  readonly failure?: string // of the attempt to restore it
  /** A variable that a trigger or a function may have changed since. */
  readonly mayHaveChanged?: boolean
  /** The routine that has set it, and sets it again when it is called. */
  readonly leftBy?: string
  /** How statements that don't name it come to routines that use it. */
  readonly usedBy?: readonly Route[]
  /** What may come to it by a name that a statement computes. The user has to read of each once. */
  readonly runners?: readonly string[] | undefined
  readonly toldRunners?: readonly string[] | undefined
}

/** What routines read of the session, as the server can be asked for it. */
export interface HiddenRead {
  readonly value: string
  readonly usedBy: readonly Route[]
  /** Whether only the user's last statement can tell it. */
  readonly isOfLast: boolean
}

export interface Lacking {
  /** What the statement uses by name, in the words that have set it. It is refused until the session has that again. */
  readonly named: readonly string[]
  /** What the user has to read of once. */
  readonly unnamed: readonly string[]
  /** Expressions in the statement. Whether the session has a value for them only the server knows. */
  readonly unsure: readonly string[]
}

interface Savepoint {
  readonly savepoint: string
}

export class SessionSettings {
  #lasting: readonly SessionSetting[] = []
  /** Settings and savepoints of the open transaction. PostgreSQL and SQLite undo them when they roll back. */
  #passing: readonly (SessionSetting | Savepoint)[] = []
  #txnState: TxnState = 'none'
  /** What lasted before the open transaction of DuckDB, whose answers don't tell of one. */
  #beforeBegin: readonly SessionSetting[] | undefined

  /** The statements of the user that called functions of PostgreSQL, by the names of these. */
  readonly #calls = new Map<string, SessionSetting['request']>()
  /** Those that only read, by the names of the tables and views of PostgreSQL. A view may call a function too. */
  readonly #reads = new Map<string, SessionSetting['request']>()
  #hasRun = false // a statement of the user
  #hasWritten = false // so that the server may have numbered a row
  #hiddenReads: readonly HiddenRead[] = []
  #mayHaveNewRoutines = false // or views, triggers and defaults that come to what is lacking
  #hasCounted = false // one after which the functions that count rows answer for this session
  readonly #isSuccessor: boolean

  /** `before` is what the user has set in a session that was lost, and whose place this one takes. */
  constructor(
    readonly engine: ConnectionEngine,
    before?: SessionSettings,
    private readonly firstDatabase?: string,
  ) {
    this.#isSuccessor =
      before !== undefined && (before.#isSuccessor || before.#hasRun || before.#lasting.length > 0)
    this.#hasWritten = before !== undefined && before.#hasWritten
  }

  get hasWritten(): boolean {
    return this.#hasWritten
  }

  /** Whether it took the place of a session in which the user had run something. */
  get isSuccessor(): boolean {
    return this.#isSuccessor
  }

  get lacksTables(): boolean {
    return this.#lasting.some(({ name, isLacking }) => isLacking && name.startsWith(HELD))
  }

  /** Whether routines have been made since one knows which use what is lacking, and the request may run one. */
  needsRoutinesFor(request: SentRequest): boolean {
    if (!this.#mayHaveNewRoutines || this.#txnState === 'error') return false
    const mayRun = textsOf(request).some(
      (sql) => mayRunRoutine(sql, this.engine) && !MAKES_EMPTY.test(sqlSkeleton(sql, this.engine)),
    )
    if (mayRun) this.#mayHaveNewRoutines = false
    return mayRun
  }

  /** Notes which routines, and tables with triggers, read what the session knows of statements before them. */
  noteHiddenReads(reads: readonly HiddenRead[]): void {
    this.#hiddenReads = reads
  }

  /** The database in use, where the engine is MySQL. */
  get #database(): string | undefined {
    const use = this.#lasting.find(({ name, isLacking }) => name === 'use' && !isLacking)
    const [, name] =
      /^use (.*?) ?;?$/.exec(runSkeletonWithNames(use?.request.sql ?? '', 'mysql')) ?? []
    return name?.replace(/[`"]/g, '') ?? (this.firstDatabase || undefined)
  }

  /** The statement that has set the search path of PostgreSQL. */
  get #path(): string {
    const settings = [...this.#lasting, ...this.#passing.filter(isSetting)]
    const path = settings.findLast(({ name }) => name === 'search_path' || name === 'schema')
    return path?.request.sql ?? ''
  }

  /** The settings that outlive the transaction that is open now. */
  get lasting(): readonly SessionSetting[] {
    return this.#lasting
  }

  get calls(): ReadonlyMap<string, SessionSetting['request']> {
    return this.#calls
  }

  get reads(): ReadonlyMap<string, SessionSetting['request']> {
    return this.#reads
  }

  /** Notes that a function, which was called in the session before, had changed that one. */
  noteLackingCall(name: string, request: SessionSetting['request']): void {
    const setting = { request, name: CALL + name, isRepeatable: false, isOfPage: false }
    this.noteLacking(setting, true)
  }

  /** Notes what could not be restored, or only as it was before other statements changed it. */
  noteLacking(setting: SessionSetting, isFelt = isFeltUnnamed(setting.name)): void {
    const untold = setting.isLacking ? setting.untold : isFelt ? 'anybody' : undefined
    this.#lasting = withSetting(this.#lasting, { ...setting, untold, isLacking: true })
  }

  /**
   * Returns what the request needs and the session lacks. The user then counts as told of what is `unnamed`. `given`:
   * the variables that the statement names only to give them a value. `made`: texts that it computes and may run.
   */
  lackingFor(
    request: SentRequest,
    given: readonly string[] = [],
    made: readonly string[] = [],
  ): Lacking {
    const texts = [...textsOf(request), ...made]
    if (!this.#isSuccessor || (texts.length === 0 && !isOfUsersTransaction(request))) {
      return { named: [], unnamed: [], unsure: [] }
    }
    const settings = this.#passing.filter(isSetting).reduce(withSetting, this.#lasting)
    const lacking = settings.filter(({ isLacking }) => isLacking)
    const values = texts.map((sql) => sessionValues(sql, this.engine))
    const hidden = this.#hiddenReads.filter(({ usedBy }) => this.#runsOneOf(usedBy, texts))
    const used = [
      ...values.flatMap(({ uses }) => uses).filter((value) => !given.includes(variableName(value))),
      ...hidden.filter(({ isOfLast }) => !isOfLast).map(({ value }) => value),
    ]
    const usedOfLast = [
      ...values.flatMap(({ usesLast }) => usesLast ?? []),
      ...hidden.filter(({ isOfLast }) => isOfLast).map(({ value }) => value),
    ]
    const missed = lacking.filter((one) => this.#isUsed(one, texts, used))
    const named = missed.map(wordsOf)
    if (!this.#hasCounted) named.push(...usedOfLast.map((text) => text.toUpperCase()))
    const others = lacking.filter((one) => !missed.includes(one))
    const unnamed = [
      ...this.#tellOnce(lacking, request, texts),
      ...this.#tellOfComputedNames(others, request, texts),
    ]
    const isKnown = (value: string) => settings.some(({ name }) => name === variableName(value))
    return {
      named: [...new Set(named)],
      unnamed: [...new Set(unnamed.map(wordsOf))],
      unsure: [...new Set(used)].filter((value) => !isKnown(value)),
    }
  }

  #isUsed(setting: SessionSetting, texts: readonly string[], values: readonly string[]): boolean {
    const { name, request: made, usedBy = [] } = setting
    if (name.startsWith('@')) {
      return values.some((value) => variableName(value) === name) || this.#runsOneOf(usedBy, texts)
    }
    if (!name.startsWith(HELD)) return texts.some((sql) => namesSetting(name, sql))
    // Then a plain name means the temporary table only where there is no other, and fails by itself.
    const isLast = ENDS_TEMPORARY.test(this.#path)
    const isNamed = (sql: string) =>
      (!isLast || /\bpg_temp\b/i.test(sql)) && comesToHeld(name, sql, this.engine, this.#database)
    return (
      texts.some((sql) => isNamed(sql) || mayMeanSequence(made.sql, sql)) ||
      this.#runsOneOf(usedBy, texts)
    )
  }

  #runsOneOf(routes: readonly Route[], texts: readonly string[]): boolean {
    if (routes.length === 0) return false
    return texts.some((sql) => {
      const lowered = sql.toLowerCase()
      const named = routes.filter((route) => namesRoute(route, lowered, this.#database))
      if (named.length === 0 || !mayRunRoutine(sql, this.engine)) return false
      if (!isReplaySafeSql(sql, this.engine)) return true
      // A view of any schema, or a function with a name that is harmless elsewhere.
      return named.some(
        ({ name, onChange }) =>
          !onChange && ['table', 'macro'].some((kind) => usesHeld(`${kind} ${name}`, sql, 'mysql')),
      )
    })
  }

  /** Returns what the user has to read of before anything else runs, and counts it as told. */
  #tellOnce(
    lacking: readonly SessionSetting[],
    request: SentRequest,
    texts: readonly string[],
  ): SessionSetting[] {
    const { engine } = this
    const isOfUser = isOfUsersTransaction(request)
    const isSetAgain = ({ name, request: { sql } }: SessionSetting) =>
      texts.some(
        (text) => text === sql || (name.startsWith(CALL) && calledIn(text, engine).includes(name)),
      )
    // It may as well be the first line of a script that begins anew, so it runs the second time.
    const isRefined = ({ name }: SessionSetting) =>
      texts.some((sql) => refinesHeld(name.slice(HELD.length), sql, engine, this.#database))
    const isFile = request.kind === 'importRun' && request.job.format === 'sql' // which may use anything
    const untold = lacking.filter((one) => {
      const isFelt = isOfUser ? one.untold : one.untold === 'anybody'
      return (isFelt && !isSetAgain(one)) || (isOfUser && !one.isTold && (isFile || isRefined(one)))
    })
    this.#change(untold, (one) => {
      return { ...one, untold: isOfUser ? undefined : 'user', isTold: isOfUser }
    })
    return untold
  }

  /** The same for what a routine may come to by a name that the statement computes. */
  #tellOfComputedNames(
    lacking: readonly SessionSetting[],
    request: SentRequest,
    texts: readonly string[],
  ): SessionSetting[] {
    if (request.kind === 'query' && request.internal) return []
    const runners = [...new Set(lacking.flatMap((one) => one.runners ?? []))]
    const computed = texts
      .filter((sql) => runners.length > 0 && mayRunRoutine(sql, this.engine))
      .flatMap((sql) => givenComputedNames(sql, runners))
    const untold = lacking.filter((one) => one.runners?.some((name) => computed.includes(name)))
    this.#change(untold, (one) => ({
      ...one,
      runners: one.runners?.filter((name) => !computed.includes(name)),
      toldRunners: [...(one.toldRunners ?? []), ...computed],
    }))
    return untold
  }

  #change(
    settings: readonly SessionSetting[],
    change: (setting: SessionSetting) => SessionSetting,
  ): void {
    const names = new Set(settings.map(({ name }) => name))
    this.#lasting = this.#lasting.map((one) => (names.has(one.name) ? change(one) : one))
  }

  noteFailure(txnState: TxnState): void {
    if (txnState === 'none') this.#passing = []
    this.#txnState = txnState
    // DuckDB may undo the transaction now, even if a COMMIT follows.
    if (this.#beforeBegin) this.#lasting = this.#lasting.reduce(withSetting, this.#beforeBegin)
  }

  noteAnswer(request: SentRequest, reply: WorkerReply): void {
    this.#mayHaveNewRoutines ||=
      this.#isSuccessor &&
      isOfUsersTransaction(request) &&
      (request.kind === 'importRun' || textsOf(request).some((sql) => DEFINES.test(sql)))
    const txnState = txnStateAfter(reply)
    if (txnState === undefined) return
    const wasFailed = this.#txnState === 'error'
    this.#txnState = txnState
    const sql = request.kind === 'query' ? request.sql : ''
    const skeleton = runSkeletonWithNames(sql, this.engine).replace(/ ?;$/, '')

    if (request.kind === 'query') {
      const texts = this.engine === 'mysql' ? textsRunBy(request.sql, this.#lasting) : []
      this.#noteVariables(request, texts)
      if (!request.internal) this.#noteCalls(request)
      this.#hasRun ||= !request.internal
      this.#hasWritten ||= !request.internal && !isReplaySafeSql(sql, this.engine)
      this.#hasCounted ||=
        !request.internal && (this.engine !== 'sqlite' || !isReplaySafeSql(sql, 'sqlite'))
      const setting = settingOf(request, skeleton, this.engine, txnState)
      // A role that the page has set lasts: the worker sets it again after a rollback.
      const lasts = txnState === 'none' || this.engine !== 'postgres' || setting?.isOfPage
      const set = setting
        ? [setting]
        : this.engine === 'postgres'
          ? setByFunction(request, skeleton)
          : []
      if (lasts) this.#lasting = set.reduce(withSetting, this.#lasting)
      else this.#passing = [...this.#passing, ...set]
      const held = [...this.#held(request, texts), ...this.#renamed(request)]
      // SQLite undoes these too, but no PRAGMA.
      const heldLasts = lasts && (txnState === 'none' || this.engine !== 'sqlite')
      if (heldLasts) this.#lasting = held.reduce(withSetting, this.#lasting)
      else this.#passing = [...this.#passing, ...held]
      if (this.engine === 'duckdb') this.#followTransaction(skeleton)
    }

    const [, savepoint, undone] = SAVEPOINT.exec(skeleton) ?? []
    if (savepoint !== undefined) this.#passing = [...this.#passing, { savepoint }]
    else if (undone !== undefined) {
      const isMeant = (one: SessionSetting | Savepoint) =>
        'savepoint' in one && one.savepoint === undone
      this.#passing = this.#passing.slice(0, this.#passing.findLastIndex(isMeant) + 1)
    } else if (
      request.kind === 'commitTxn' ||
      COMMITS.has(skeletonKeyword(skeleton)) ||
      (txnState === 'none' && skeletonKeyword(skeleton) === 'release') // of the outermost savepoint
    ) {
      if (!wasFailed) {
        const kept = this.#passing.filter((one) => 'request' in one)
        this.#lasting = kept.reduce(withSetting, this.#lasting)
      }
      this.#passing = []
    } else if (txnState === 'none' || ROLLS_BACK.has(skeletonKeyword(skeleton))) {
      this.#passing = []
    }
  }

  #followTransaction(skeleton: string): void {
    const keyword = skeletonKeyword(skeleton)
    if (BEGINS.test(skeleton)) this.#beforeBegin = this.#lasting
    if (ROLLS_BACK.has(keyword) && this.#beforeBegin) this.#lasting = this.#beforeBegin
    if (ROLLS_BACK.has(keyword) || COMMITS.has(keyword)) this.#beforeBegin = undefined
  }

  /**
   * Returns what the statement leaves in the session that cannot be restored, such as temporary tables and locks.
   * `texts`: statements that it makes of texts.
   */
  #held(request: SessionSetting['request'], texts: readonly string[]): SessionSetting[] {
    const { sql } = request
    const makes = /^\s*create\b/i.test(sql) ? MAKES_PLAIN : SELECTS_INTO_PLAIN
    const isTemporary = BEGINS_TEMPORARY.test(this.#path)
    const held = [isTemporary ? sql.replace(makes, '$& temp') : sql, ...texts]
      .flatMap((text) => heldInSession(text, this.engine, this.#database))
      .filter(({ isReleased }) => !isReleased || !/^\s*prepare\b/i.test(sql)) // which only EXECUTE does
    return held.map(({ name, isReleased }) => {
      return { request, name: HELD + name, isReleased, isRepeatable: false, isOfPage: false }
    })
  }

  /** A temporary table stays one under another name. */
  #renamed(request: SessionSetting['request']): SessionSetting[] {
    const { from, to } = renamedInSession(request.sql, this.engine, this.#database) ?? {}
    if (from === undefined) return []
    const settings = this.#passing.filter(isSetting).reduce(withSetting, this.#lasting)
    const table = settings.find(({ name, isLacking }) => name === HELD + from && !isLacking)
    if (!table) return []
    const sql = `${table.request.sql.trim().replace(/;$/, '')}; ${request.sql}`
    return [
      { ...table, isReleased: true },
      { ...table, name: HELD + to, request: { ...table.request, sql } },
    ]
  }

  #noteCalls(request: SessionSetting['request']): void {
    const { engine } = this
    if (engine !== 'postgres' && engine !== 'mysql') return
    const onlyReads = isReplaySafeSql(request.sql, engine)
    const noted = onlyReads ? this.#reads : this.#calls
    if (noted.size > MOST_CALLS || (onlyReads && engine !== 'postgres')) return
    if (!mayRunRoutine(request.sql, engine)) return
    const names = onlyReads ? readIn(request.sql) : calledIn(request.sql, engine)
    for (const name of names) noted.set(name.slice(CALL.length), request)
    this.#lasting = this.#lasting.filter(
      ({ name, leftBy }) => !names.includes(name) && !(leftBy && names.includes(CALL + leftBy)),
    )
  }

  #noteVariables(request: SessionSetting['request'], texts: readonly string[]): void {
    if (this.engine !== 'mysql') return
    const { sets, isPlain } = sessionValues(request.sql, 'mysql')
    const isVariable = ({ name }: SessionSetting) => name.startsWith('@')
    const isSet = leadingKeyword(request.sql, 'mysql') === 'set'
    if (!isSet && this.#lasting.some(isVariable) && !isReplaySafeSql(request.sql, 'mysql')) {
      this.#lasting = this.#lasting.map((one) =>
        isVariable(one) ? { ...one, mayHaveChanged: true } : one,
      )
    }
    const setByTexts = texts.flatMap((text) => sessionValues(text, 'mysql').sets)
    for (const variable of [...sets, ...setByTexts]) {
      this.#lasting = withSetting(this.#lasting, {
        request: repeated(request),
        name: variableName(variable),
        isRepeatable: isPlain,
        isOfPage: false,
      })
    }
  }
}

const TRANSACTION_KINDS: ReadonlySet<SentRequest['kind']> = new Set<SentRequest['kind']>([
  'beginTxn',
  'commitTxn',
  'rollbackTxn',
  'commitEditBatch',
  'safeRunStart',
  'safeRunFinish',
  'safeRunUndoLast',
  'applyDdl',
  'importRun',
])

export function isOfUsersTransaction(request: SentRequest): boolean {
  return request.kind === 'query' ? !request.internal : TRANSACTION_KINDS.has(request.kind)
}

/** The statements of a request that run in the user's session. */
function textsOf(request: SentRequest): readonly string[] {
  switch (request.kind) {
    case 'query':
    case 'explain':
    case 'exportQuery':
    case 'safeRunStart':
      return [request.sql]
    case 'commitEditBatch':
      return [...new Set(request.updates.map(({ sql }) => sql))]
    case 'applyDdl':
      return [...(request.request.transactional ?? []), ...(request.request.concurrent ?? [])]
    default:
      return []
  }
}

function mayRunRoutine(sql: string, engine: ConnectionEngine): boolean {
  return !RUNS_NO_ROUTINE.test(sqlSkeleton(sql, engine))
}

/** The routines that a statement calls, and the tables whose triggers it runs, as settings are named. */
function calledIn(sql: string, engine: ConnectionEngine): string[] {
  const skeleton = runSkeletonWithNames(sql, engine).replace(MAKES_TABLE, '')
  const found = [...skeleton.matchAll(CALLED), ...skeleton.matchAll(CHANGED)]
  return found.map(([, name]) => CALL + name!)
}

/** The same for the tables and views that a statement of PostgreSQL reads. */
function readIn(sql: string): string[] {
  return [...runSkeletonWithNames(sql, 'postgres').matchAll(READ)].map(([, name]) => CALL + name!)
}

const READ =
  /(?:\b(?:from|join|table)|,) (?:\( ?)*(?:only )?(?:[^\s.(),]+\.)?"?([\w$\u0080-\uffff]+)/g
const MAKES_TABLE = /^create (?:[a-z]+ ){0,4}table (?:if not exists )?[^\s(]+/
const CALLED = /(?<![\w$\u0080-\uffff])([\w$\u0080-\uffff]+)[`"]? ?\(/g
const CHANGED =
  /\b(?:into|update|from|copy|truncate|call)(?: (?:table|only|ignore|low_priority))* (?:[^\s.(]+\.)?[`"]?([\w$\u0080-\uffff]+)/g

function isSetting(one: SessionSetting | Savepoint): one is SessionSetting {
  return 'request' in one
}

function wordsOf({ request: { sql }, failure }: SessionSetting): string {
  const line = sql.replace(/\s+/g, ' ').trim()
  const words = line.length > LONGEST_SETTING ? `${line.slice(0, LONGEST_SETTING)}…` : line
  return failure === undefined ? words : `${words} (${failure})`
}

const LONGEST_SETTING = 200

function isFeltUnnamed(name: string): boolean {
  if (name.startsWith(HELD)) return isHeldForAll(name.slice(HELD.length))
  return !name.startsWith('@')
}

/** Whether a statement reads a setting of the user's own, such as `app.tenant`, by its name. */
function namesSetting(name: string, sql: string): boolean {
  if (!OF_USER.test(name)) return false
  const isSetAnew = /^\s*(?:set|reset)\b|\bset_config\b/i.test(sql)
  return !isSetAnew && sql.toLowerCase().includes(name)
}

const OF_USER = /^[\w$]+\.[\w$.]+$/
const COMMITS = new Set(['commit', 'end'])
const ROLLS_BACK = new Set(['rollback', 'abort'])
const BEGINS = /^(?:begin|start)\b[^;]*$/
const SAVEPOINT =
  /^(?:savepoint (\S+)|(?:rollback|abort)(?: work| transaction)? to (?:savepoint )?(\S+))$/

function txnStateAfter(reply: WorkerReply): TxnState | undefined {
  switch (reply.kind) {
    case 'queryResult':
      return reply.result.txnState
    case 'txnState':
    case 'editBatchResult':
      return reply.state
    case 'safeRunDone':
      return reply.outcome.txnState
    default:
      return undefined
  }
}

function settingOf(
  request: SessionSetting['request'],
  skeleton: string,
  engine: ConnectionEngine,
  txnState: TxnState,
): SessionSetting | undefined {
  const { sql } = request
  const again = repeated(request)
  const isOfPage = request.internal === true && isSetRoleSql(sql)
  const setting = (name: string, isRepeatable = true) => {
    return { request: again, name, isRepeatable, isOfPage }
  }

  if (engine === 'mysql') {
    if (skeletonKeyword(skeleton) === 'use') return setting('use')
    if (!/^set /.test(skeleton) || NOT_OF_SESSION_MYSQL.test(skeleton)) return undefined
    const { isPlain, hasSettings } = sessionValues(sql, engine)
    if (!hasSettings) return undefined
    return setting(skeleton, isPlain && !/\bglobal\b|\bpersist/.test(skeleton))
  }
  if (engine === 'sqlite') {
    const [verb] = /^(?:attach|detach)\b/.exec(skeleton) ?? []
    if (verb !== undefined) {
      // A text may be its name, which a skeleton hides.
      const [, database = sql] = LAST_NAME.exec(sql.trim()) ?? []
      const name = encodeURIComponent(database.replace(/["'`[\];]/g, '').toLowerCase())
      const attached = setting(`attached ${name}`, !ATTACHES_MEMORY.test(sql))
      return verb === 'detach' ? { ...attached, isReleased: true } : attached
    }
    const pragma = changesConnection(sql, txnState === 'active')
    return pragma === undefined ? undefined : setting(`pragma ${pragma}`)
  }
  if (engine !== 'postgres') return undefined
  if (skeleton === 'discard all') return setting(DISCARDED)
  if (skeleton.startsWith('do ')) return SETS_IN_BLOCK.test(sql) ? setting(sql, false) : undefined
  if (UPDATES_SETTINGS.test(skeleton)) {
    const [, one] = UPDATES_ONE_SETTING.exec(sql.trim()) ?? []
    return setting(one?.toLowerCase() ?? skeleton, one !== undefined)
  }
  const [, name] = SETS_POSTGRES.exec(skeleton) ?? []
  if (name === undefined || NOT_OF_SESSION_POSTGRES.test(skeleton)) return undefined
  return setting(name === 'characteristics' ? skeleton : name) // each time others of them
}

/** Returns what a statement of PostgreSQL sets by set_config(). */
function setByFunction(
  request: SessionSetting['request'],
  skeleton: string,
): readonly SessionSetting[] {
  const { sql } = request
  const calls = skeleton.match(/\bset_config ?\(/g) ?? []
  if (calls.length === 0 || !LASTS.test(sql) || RUNS_NO_ROUTINE.test(skeleton)) return []
  const names = [...sql.matchAll(/\bset_config\s*\(\s*'([^']+)'/gi)].map(([, name]) => name!)
  // A value that was computed may be another one by now.
  const setting = {
    request: repeated(request),
    isRepeatable: SETS_TEXTS.test(skeleton),
    isOfPage: false,
  }
  if (names.length !== calls.length) return [{ ...setting, name: sql }]
  return names.map((name) => ({ ...setting, name: name.toLowerCase() }))
}

/**
 * Returns the texts of which MySQL may make statements, now or with the next EXECUTE. Those in a variable are taken from
 * what has `set` it.
 */
function textsRunBy(sql: string, set: readonly SessionSetting[]): string[] {
  if (!RUNS_TEXTS.test(sql)) return []
  const { uses } = sessionValues(sql, 'mysql')
  const sources = set.filter(({ name }) => uses.some((value) => variableName(value) === name))
  return [sql, ...sources.map(({ request }) => request.sql)].flatMap((source) =>
    [...source.matchAll(TEXTS)].map(([, quote, text]) => text!.replaceAll(quote! + quote!, quote!)),
  )
}

const RUNS_TEXTS = /^\s*(?:prepare|execute\s+immediate|call)\b/i
const TEXTS = /(['"])((?:(?!\1)[^]|\1\1)*)\1/g

function repeated({ sql, params }: SessionSetting['request']): SessionSetting['request'] {
  return { kind: 'query', sql, params, internal: true }
}

const LAST_NAME =
  /\b(?:as|database|detach)\s+("[^"]*"|'[^']*'|`[^`]*`|\[[^\]]*\]|[^\s"'`[;]+)\s*;?$/i
const ATTACHES_MEMORY = /^\s*attach\s+(?:database\s+)?(?:''|':memory:'|'file:[^']*\bmode=memory)/i // and empty again
const ALL = 'all' // of RESET ALL, which keeps tables and locks
const DISCARDED = 'discarded'
const CALL = 'call '
const MOST_CALLS = 1_000
const NOT_OF_SESSION_MYSQL =
  /^set (?:global |persist|@@global|@@persist|password|default role|transaction |statement )/
const NOT_OF_SESSION_POSTGRES = /^set (?:local|transaction|constraints) | from current$/
const RUNS_NO_ROUTINE =
  /^(?:alter|drop|grant|revoke|create (?!(?:or replace )?(?:temp(?:orary)? |unlogged )?table ))/
const MAKES_EMPTY = /^create\b(?!.*\b(?:as|select)\b)/
const DEFINES = /\b(?:create|alter)\b/i
const LASTS = new RegExp(String.raw`\b${SET_CONFIG_LASTS}`, 'i')
const SETS_IN_BLOCK = new RegExp(
  String.raw`${LASTS.source}|\bupdate\s+(?:pg_catalog\.)?pg_settings\b|['$]\s*create\s+(?:local\s+|global\s+)?temp|` +
    String.raw`(?:;|\b(?:begin|then|else|loop)|\bexecute[\s(]*(?:format\s*\(\s*)?')\s*set\s+(?!local\b)`,
  'i',
)
const BEGINS_TEMPORARY =
  /(?:^\s*set\s+(?:session\s+|local\s+)?(?:search_path\s*(?:=|to\b)|schema\b)|'search_path'\s*,)\s*['"]?pg_temp\b/i
const ENDS_TEMPORARY = /,\s*"?pg_temp"?[\s;]*$/i
const MAKES_PLAIN = /^\s*create(?=\s+(?:table|view|sequence)\b)/i
const SELECTS_INTO_PLAIN = /(?<!\b(?:insert|merge)\s)\binto\b(?!\s+(?:(?:local|global)\s+)?temp)/gi
const TEXT_SET =
  "(?:pg_catalog\\.)?set_config ?\\( ?'' ?, ?(?:''|null|\\$\\d+) ?, ?(?:false|'') ?\\)(?: as [^\\s,]+)?"
const SETS_TEXTS = new RegExp(`^select ${TEXT_SET}(?: ?, ?${TEXT_SET})*$`)
const UPDATES_SETTINGS = /^update (?:only )?(?:pg_catalog\.)?pg_settings\b/
// Any other one may find other settings, or another value, the second time.
const UPDATES_ONE_SETTING =
  /^update\s+(?:pg_catalog\.)?pg_settings\s+set\s+setting\s*=\s*(?:'[^']*'|\d+)\s+where\s+name\s*=\s*'([\w.]+)';?$/i
const SETS_POSTGRES = /^(?:set|reset) (?:session )*([^\s=]+)/
const OF_ROLE = /^(?:role|authorization)$/ // RESET ALL leaves it

function withSetting(
  settings: readonly SessionSetting[],
  setting: SessionSetting,
): readonly SessionSetting[] {
  const others = settings.filter(({ name }) => {
    if (setting.name === DISCARDED) return OF_ROLE.test(name)
    if (setting.name === ALL) return OF_ROLE.test(name) || name.startsWith(HELD)
    if (setting.name === 'authorization') return !OF_ROLE.test(name)
    return name !== setting.name
  })
  if (setting.name === DISCARDED || setting.name === ALL) {
    // The user's own stay as empty texts, which a new session doesn't know.
    const own = settings.filter(({ name }) => OF_USER.test(name) && !name.startsWith(HELD))
    const emptied = own.map((one) => ({
      ...one,
      request: { ...one.request, sql: `RESET ${one.name}`, params: undefined },
      isRepeatable: true,
      isLacking: false,
    }))
    return [...others.filter((one) => !own.includes(one)), ...emptied, setting]
  }
  if (!setting.isReleased) return [...others, setting]
  return others.filter(({ name }) => !name.startsWith(`${setting.name} `))
}
