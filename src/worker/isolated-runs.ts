// Work on a connection other than the open one, or beside it: each run has a driver of its own, does one
// thing and closes it again.

import type { ConnectionConfig, ConnectResult } from '../shared/connections/connection-config'
import { isSqlEngine } from '../shared/engines/engine-caps'
import type { ReadOnlyReader } from '../shared/protocol/worker-request'
import type { QueryResult } from '../shared/results/query-result'
import type { IntrospectOpts, SchemaInfo } from '../shared/schema/schema-info'
import type { EngineDriver, SqlEngineDriver } from './driver'
import { createDriver, isSqlDriver } from './engines'
import { readForModel } from './read-for-model'
import { CANCELLED_BY_USER } from './statement-refusals'
import { keepTried } from './tried-connection'

const IS_BEING_CHANGED =
  'is being changed by a transaction that is still open, so its structure cannot be read. Try again once ' +
  'that has ended.'
const READ_TIMEOUT_MS = 120_000

interface IsolatedRead {
  readonly driver: SqlEngineDriver
  isCancelled: boolean
}

const running = new Map<string, IsolatedRead>()

/** `isKept`: a connect follows at once, which may take the connection over. */
export async function runIsolatedTestConnect(
  config: ConnectionConfig,
  { isKept = false }: { isKept?: boolean | undefined } = {},
): Promise<ConnectResult & { clusterStatus?: string | null }> {
  const driver: EngineDriver = createDriver(config.engine)
  let isOpen = false
  try {
    const serverVersion = await driver.connect(config)
    const clusterStatus = await driver.clusterStatus?.().catch(() => null)
    isOpen = true
    return {
      serverVersion,
      engine: config.engine,
      ...(clusterStatus !== undefined && { clusterStatus }),
    }
  } finally {
    if (isOpen && isKept) keepTried(config, driver)
    else await driver.disconnect()
  }
}

export async function runIsolatedReadOnlyQuery(
  config: ConnectionConfig,
  sql: string,
  options: {
    maxRows: number
    runId: string
    timeoutMs?: number | undefined
    reader?: ReadOnlyReader | undefined
  },
): Promise<QueryResult> {
  const { maxRows, runId, timeoutMs = READ_TIMEOUT_MS, reader } = options
  const run: IsolatedRead = { driver: newSqlDriver(config, 'Compare'), isCancelled: false }
  if (runId) running.set(runId, run)
  try {
    await run.driver.connect({ ...config, readOnly: true }, timeoutMs)
    if (run.isCancelled) throw new Error(CANCELLED_BY_USER)
    return reader && isSqlEngine(config.engine)
      ? await readForModel(run.driver, config.engine, { sql, maxRows, reader })
      : await run.driver.aiQuery(sql, undefined, { maxRows })
  } finally {
    if (running.get(runId) === run) running.delete(runId)
    await run.driver.disconnect().catch(() => {})
  }
}

export async function runIsolatedIntrospect(
  config: ConnectionConfig,
  opts?: IntrospectOpts,
): Promise<SchemaInfo> {
  const driver = newSqlDriver(config, 'Structure')
  try {
    await driver.connect({ ...config, readOnly: true }, READ_TIMEOUT_MS)
    const info = await driver.introspect(opts)
    const [locked] = info.lockedTables ?? []
    // A comparison would take what is missing for a difference.
    if (locked) throw new Error(`${locked.schema}.${locked.name} ${IS_BEING_CHANGED}`)
    return info
  } finally {
    await driver.disconnect().catch(() => {})
  }
}

/** Ends a run and its connection. Resolves to false when there was no statement to cancel. */
export async function cancelIsolatedRun(runId: string): Promise<boolean> {
  const run = running.get(runId)
  if (!run) return false
  running.delete(runId)
  run.isCancelled = true // checked after the connect, since a cancel could not stop anything yet
  try {
    // Where the engine has a side session, that is where the read runs.
    return (await run.driver.cancelQuery()) || (await run.driver.cancelAux())
  } finally {
    await run.driver.disconnect().catch(() => {})
  }
}

function newSqlDriver(config: ConnectionConfig, purpose: string): SqlEngineDriver {
  const driver = isSqlEngine(config.engine) && createDriver(config.engine)
  if (driver && isSqlDriver(driver)) return driver
  throw new Error(`${purpose} needs a SQL connection, not ${config.engine}.`)
}
