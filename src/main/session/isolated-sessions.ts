// Reads on a saved connection other than the active one: each on a read-only session of its own that
// lives for one call. The active session notices nothing of it.

import { randomUUID } from 'node:crypto'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { isSqlEngine } from '../../shared/engines/engine-caps'
import { errorText } from '../../shared/errors/error-text'
import type { ReadOnlyReader } from '../../shared/protocol/worker-request'
import type { QueryResultInTransit } from '../../shared/results/packed-rows'
import type { SchemaInfo } from '../../shared/schema/schema-info'
import type { ConnectionServices } from '../connections/connection-services'
import type { QueryHistory, SettingsStore, Vault } from '../store/store'
import type { CallWorker } from './database-session'
import { prepareConnection } from './prepare-connection'

/**
 * Each call opens what it needs and gives it up before its promise settles, so a caller has
 * nothing to close.
 */
export interface IsolatedSessions {
  runIsolatedRead(
    connectionId: string,
    sql: string,
    maxRows: number,
    options?: IsolatedReadOptions,
  ): Promise<QueryResultInTransit>
  introspectIsolated(connectionId: string): Promise<SchemaInfo>
}

export interface IsolatedReadOptions {
  /** With one, the caller can stop the read by a `compareCancel`. */
  readonly runId?: string
  /**
   * Zero, the default, means no limit: `timeoutMs` is then left out of the request.
   */
  readonly timeoutMs?: number
  readonly reader?: ReadOnlyReader
  readonly hide?: (text: string) => string // what the history may not hold
}

interface Parts {
  /** With every secret; null for an id that is not saved any more. */
  readonly resolveConfig: (id: string) => ConnectionConfig | null
  readonly settings: Pick<SettingsStore, 'read'>
  readonly vault: Pick<Vault, 'getFullSshConfig'>
  readonly history: Pick<QueryHistory, 'recordHistory'>
  readonly connections: ConnectionServices
  readonly callWorker: CallWorker
}

export function createIsolatedSessions(parts: Parts): IsolatedSessions {
  const { settings, vault, history, connections, callWorker } = parts

  // Runs `work` with a config that is ready to dial. An unknown id or an engine without SQL is
  // refused before the tunnel id is even made.
  async function withIsolated<Outcome>(
    connectionId: string,
    work: (config: ConnectionConfig) => Promise<Outcome>,
  ): Promise<Outcome> {
    const config = parts.resolveConfig(connectionId)
    if (!config) throw new Error('That connection is not saved any more.')
    if (!isSqlEngine(config.engine)) {
      throw new Error(
        'Compare needs a SQL connection (Postgres, MySQL, SQLite, ClickHouse, DuckDB).',
      )
    }
    const current = settings.read()
    const ssh = vault.getFullSshConfig(config.id, current.connectionSsh)
    // A new id for each call keeps two reads on the same connection from closing each other's
    // tunnel.
    const tunnelId = `compare:${randomUUID()}`
    // Preparation belongs inside the `try`: if it fails after the tunnel was opened, the `finally`
    // still closes it.
    try {
      const preparation = { config, settings: current, ssh, tunnelId }
      const { dialled } = await prepareConnection(connections, preparation)
      // `readOnly` comes after the spread, so it wins over a connection that was saved as
      // writable.
      return await work({ ...dialled, readOnly: true })
    } finally {
      if (ssh) connections.tunnels.closeTunnel(tunnelId)
    }
  }

  return {
    runIsolatedRead: (
      connectionId,
      sql,
      maxRows,
      { runId = randomUUID(), timeoutMs = 0, reader, hide = String } = {},
    ) =>
      withIsolated(connectionId, async (config) => {
        // Only the history gets the hidden text; the worker gets `sql` as it was written. What
        // fails before this callback, such as a refused connection, leaves no record.
        const statement = { connectionId, sql: hide(sql), executedAt: Date.now() }
        const limit = timeoutMs > 0 ? { timeoutMs } : {}
        try {
          const options = { maxRows, runId, reader, ...limit }
          const request = { kind: 'compareQuery', config, sql, ...options } as const
          const { result } = await callWorker(request, 'queryResult')
          const { rowCount, durationMs } = result
          history.recordHistory({ ...statement, rowCount, durationMs, error: null })
          return result
        } catch (failure) {
          // A server may quote the statement in its message, so the error is hidden as well. The
          // caller still receives the original failure.
          const error = hide(errorText(failure))
          history.recordHistory({ ...statement, rowCount: null, durationMs: null, error })
          throw failure
        }
      }),

    introspectIsolated: (connectionId) =>
      withIsolated(connectionId, async (config) => {
        // Unlike a read, this leaves no entry in the history.
        const { info } = await callWorker({ kind: 'compareSchema', config }, 'schemaInfo')
        return info
      }),
  }
}
