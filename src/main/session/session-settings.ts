// What has the user set in the open session? USE and SET are sent again when its connection broke and another
// session takes its place: the next UPDATE would otherwise change the table of another database. Of temporary
// tables and locks the user is told.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import type { WorkerReply } from '../../shared/protocol/worker-response'
import { heldInSession } from '../../shared/sql/held-in-session'
import { isSetRoleSql } from '../../shared/sql/set-role-sql'
import {
  EXECUTED_COMMENT,
  skeletonKeyword,
  sqlSkeletonWithNames,
} from '../../shared/sql/sql-skeleton'
import { isReplaySafeSql } from '../connections/replay-safe-sql'
import type { SentRequest } from './database-session'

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
}

interface Savepoint {
  readonly savepoint: string
}

export class SessionSettings {
  #lasting: readonly SessionSetting[] = []
  /** Settings and savepoints of the open transaction. PostgreSQL undoes them when it rolls back. */
  #passing: readonly (SessionSetting | Savepoint)[] = []
  #txnState: TxnState = 'none'

  constructor(private readonly engine: ConnectionEngine) {}

  /** The settings that outlive the transaction that is open now. */
  get lasting(): readonly SessionSetting[] {
    return this.#lasting
  }

  noteFailure(txnState: TxnState): void {
    if (txnState === 'none') this.#passing = []
    this.#txnState = txnState
  }

  noteAnswer(request: SentRequest, reply: WorkerReply): void {
    const txnState = txnStateAfter(reply)
    if (txnState === undefined) return
    const wasFailed = this.#txnState === 'error'
    this.#txnState = txnState
    const sql = request.kind === 'query' ? request.sql : ''
    const skeleton = sqlSkeletonWithNames(sql, this.engine).replaceAll(EXECUTED_COMMENT, '').trim()

    if (request.kind === 'query') {
      const setting = settingOf(request, skeleton, this.engine)
      // A role that the page has set lasts: the worker sets it again after a rollback.
      const lasts = txnState === 'none' || this.engine !== 'postgres' || setting?.isOfPage
      if (setting && lasts) this.#lasting = withSetting(this.#lasting, setting)
      else if (setting) this.#passing = [...this.#passing, setting]
      const held = heldIn(request, this.engine)
      if (lasts) this.#lasting = held.reduce(withSetting, this.#lasting)
      else this.#passing = [...this.#passing, ...held]
    }

    const [, savepoint, undone] = SAVEPOINT.exec(skeleton) ?? []
    if (savepoint !== undefined) this.#passing = [...this.#passing, { savepoint }]
    else if (undone !== undefined) {
      const isMeant = (one: SessionSetting | Savepoint) =>
        'savepoint' in one && one.savepoint === undone
      this.#passing = this.#passing.slice(0, this.#passing.findLastIndex(isMeant) + 1)
    } else if (request.kind === 'commitTxn' || COMMITS.has(skeletonKeyword(skeleton))) {
      if (!wasFailed) {
        const kept = this.#passing.filter((one) => 'request' in one)
        this.#lasting = kept.reduce(withSetting, this.#lasting)
      }
      this.#passing = []
    } else if (txnState === 'none' || ROLLS_BACK.has(skeletonKeyword(skeleton))) {
      this.#passing = []
    }
  }
}

const COMMITS = new Set(['commit', 'end'])
const ROLLS_BACK = new Set(['rollback', 'abort'])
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
): SessionSetting | undefined {
  const { sql, params } = request
  const again = { kind: 'query', sql, params, internal: true } as const
  const isOfPage = request.internal === true && isSetRoleSql(sql)
  const setting = (name: string, isRepeatable = true) => {
    return { request: again, name, isRepeatable, isOfPage }
  }

  if (engine === 'mysql') {
    if (skeletonKeyword(skeleton) === 'use') return setting('use')
    if (!/^set /.test(skeleton) || NOT_OF_SESSION_MYSQL.test(skeleton)) return undefined
    // Each SET is kept, since a later one may read what an earlier one has set.
    return setting(skeleton, !/[(]|\bglobal\b|\bpersist/.test(skeleton))
  }
  if (engine !== 'postgres') return undefined
  if (skeleton === 'discard all') return setting(DISCARDED)
  if (/\bset_config ?\(/.test(skeleton)) {
    if (!/, ?(?:false|''|0) ?\)/.test(skeleton)) return undefined
    return setting(skeleton, isReplaySafeSql(sql.replace(/\bset_config\b/gi, 'concat')))
  }
  const [, name] = SETS_POSTGRES.exec(skeleton) ?? []
  if (name === undefined || NOT_OF_SESSION_POSTGRES.test(skeleton)) return undefined
  return setting(name === 'authorization' ? 'role' : name)
}

/** Returns what the statement leaves in the session that cannot be restored, such as temporary tables and locks. */
function heldIn(request: SessionSetting['request'], engine: ConnectionEngine): SessionSetting[] {
  const held = heldInSession(request.sql, engine)
  return held.map(({ name, isReleased }) => {
    return { request, name: HELD + name, isReleased, isRepeatable: false, isOfPage: false }
  })
}

const ALL = 'all' // of RESET ALL, which keeps tables and locks
const DISCARDED = 'discarded'
const HELD = 'held '
const NOT_OF_SESSION_MYSQL =
  /^set (?:global |persist|@@global|@@persist|password|default role|transaction |statement )/
const NOT_OF_SESSION_POSTGRES = /^set (?:local|transaction|constraints) /
const SETS_POSTGRES = /^(?:set|reset) (?:session )?([^\s=]+)/

function withSetting(
  settings: readonly SessionSetting[],
  setting: SessionSetting,
): readonly SessionSetting[] {
  const others = settings.filter(({ name }) => {
    if (setting.name === DISCARDED) return name === 'role'
    return setting.name === ALL ? name === 'role' || name.startsWith(HELD) : name !== setting.name
  })
  if (!setting.isReleased) return [...others, setting]
  return others.filter(({ name }) => !name.startsWith(`${setting.name} `))
}
