// What has the user set in the open session? USE and SET are sent again when its connection broke and another
// session takes its place: the next UPDATE would otherwise change the table of another database.

import type { ConnectionEngine } from '../../shared/connections/connection-config'
import type { TxnState } from '../../shared/history/txn-state'
import type { WorkerReply } from '../../shared/protocol/worker-response'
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
  /** Otherwise it would set another value the second time, or do more than set one. */
  readonly isRepeatable: boolean
  readonly isOfPage: boolean // a role, which the page shows
}

interface Savepoint {
  readonly savepoint: string
}

export class SessionSettings {
  #lasting: readonly SessionSetting[] = []
  /** Of the open transaction, with which PostgreSQL undoes them. */
  #passing: readonly (SessionSetting | Savepoint)[] = []
  #txnState: TxnState = 'none'

  constructor(private readonly engine: ConnectionEngine) {}

  /** Those that outlive the transaction that is open now. */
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
      // The worker gives a role that the page took back to the session after a rollback.
      const lasts = txnState === 'none' || this.engine !== 'postgres' || setting?.isOfPage
      if (setting && lasts) this.#lasting = withSetting(this.#lasting, setting)
      else if (setting) this.#passing = [...this.#passing, setting]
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
    // Later ones may read what earlier ones have set, so none takes the place of another.
    return setting(skeleton, !/[(]|\bglobal\b|\bpersist/.test(skeleton))
  }
  if (engine !== 'postgres') return undefined
  if (skeleton === 'discard all') return setting(ALL)
  if (/\bset_config ?\(/.test(skeleton)) {
    if (!/, ?(?:false|''|0) ?\)/.test(skeleton)) return undefined
    return setting(skeleton, isReplaySafeSql(sql.replace(/\bset_config\b/gi, 'concat')))
  }
  const [, name] = SETS_POSTGRES.exec(skeleton) ?? []
  if (name === undefined || NOT_OF_SESSION_POSTGRES.test(skeleton)) return undefined
  return setting(name === 'authorization' ? 'role' : name)
}

const ALL = 'all'
const NOT_OF_SESSION_MYSQL =
  /^set (?:global |persist|@@global|@@persist|password|default role|transaction |statement )/
const NOT_OF_SESSION_POSTGRES = /^set (?:local|transaction|constraints) /
const SETS_POSTGRES = /^(?:set|reset) (?:session )?([^\s=]+)/

function withSetting(
  settings: readonly SessionSetting[],
  setting: SessionSetting,
): readonly SessionSetting[] {
  const others = settings.filter(({ name }) =>
    setting.name === ALL ? name === 'role' : name !== setting.name,
  )
  return [...others, setting]
}
