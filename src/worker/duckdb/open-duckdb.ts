// Opens a DuckDB session on the user's files and then seals it: no statement can read another file, load an
// extension or change a setting afterwards.

import type { DuckDBConnection, DuckDBInstance } from '@duckdb/node-api'
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { baseName, dataFilePathProblem } from '../../shared/data-files/data-file-kind'
import { viewNamesFor } from '../../shared/data-files/data-file-names'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import { errorWithCode } from '../../shared/errors/error-code'
import { unchangedFileIdentity } from '../file-identity'
import { attachPostgres } from './attach-postgres'
import { createView, createViews, wantedViews } from './create-views'
import { duckdbError, friendlyError } from './duckdb-error'
import type { Duckdb } from './duckdb-library'
import type { ViewSource } from './introspect'
import { loadExtension } from './load-extension'
import { OpeningProgress, type ReportOpening } from './opening-progress'

const IN_MEMORY = ':memory:'
const INTERRUPT_AGAIN_MS = 100

/**
 * Whoever receives this has to close the connection and the instance; `openDuckdb` closes them
 * itself only when it fails.
 */
export interface OpenDuckdb {
  readonly instance: DuckDBInstance
  readonly connection: DuckDBConnection
  readonly mainCatalog: string
  readonly timeZone: string
  readonly sources: readonly ViewSource[]
  readonly version: string
  /**
   * Identifies an opened .duckdb file, so that another file or content in its place is noticed; undefined
   * without one. We open it for reading, so that nothing of ours ever writes into it.
   */
  readonly database: { readonly path: string; readonly identity: string | undefined } | undefined
}

export async function openDuckdb(
  { DuckDBInstance }: Duckdb,
  { database, duckdb: options }: ConnectionConfig,
  { signal, report = () => {} }: { signal?: AbortSignal; report?: ReportOpening } = {},
): Promise<OpenDuckdb> {
  const files = options?.files ?? []
  const databasePath = database && database !== IN_MEMORY ? database : undefined
  if (databasePath) {
    const stats = statSync(databasePath, { throwIfNoEntry: false })
    if (!stats) throw errorWithCode('FILE_MISSING', `database file not found: ${databasePath}`)
    if (!stats.isFile()) throw errorWithCode('NOT_A_FILE', `not a file: ${databasePath}`)
  }
  for (const path of files) {
    const problem = dataFilePathProblem(path)
    if (problem) throw new Error(`${baseName(path)}: ${problem}`)
    const isFile = statSync(path, { throwIfNoEntry: false })?.isFile()
    if (!isFile) throw new Error(`data file not found: ${path}`)
  }
  // Taken before the engine opens the file, so that a later replacement shows as a difference.
  const opening = databasePath
    ? { path: databasePath, identity: unchangedFileIdentity(databasePath) }
    : undefined
  // A database alone is opened as the main catalog. Together with data files it is attached
  // read-only to an in-memory instance instead, since the views need a catalog that can be
  // written.
  const openedDirectly = databasePath !== undefined && files.length === 0
  const instance = await DuckDBInstance.create(openedDirectly ? databasePath : IN_MEMORY, {
    autoinstall_known_extensions: 'false',
    // For what does not fit into memory. The usual place is the working folder, where we may not write.
    temp_directory: join(tmpdir(), `ketrel-duckdb-${randomUUID()}`),
    ...(openedDirectly && { access_mode: 'READ_ONLY' }),
  }).catch((error: unknown) => {
    throw duckdbError(friendlyError(error), error)
  })
  // Declared outside the `try`, so that the interrupt and the cleanup reach the connection as soon
  // as there is one.
  let opened: DuckDBConnection | undefined
  let interrupting: NodeJS.Timeout | undefined
  const interrupt = () => {
    // Repeated, since there is nothing to interrupt between two statements.
    interrupting = setInterval(() => opened?.interrupt(), INTERRUPT_AGAIN_MS)
  }
  // A signal that was aborted before this line fires no event; `throwIfAborted` below catches that
  // case.
  signal?.addEventListener('abort', interrupt)
  try {
    const connection = (opened = await instance.connect())
    const { run, firstCell } = runnersOf(connection)
    const wanted = wantedViews(files)
    if (databasePath && !openedDirectly) {
      const names = wanted.map(({ view }) => view)
      // The names of the views are handed over too, since the catalog's name is chosen beside
      // them.
      const catalog = DUCKDB.quoteIdent(viewNamesFor([databasePath], names)[0]!)
      await run(`ATTACH ${singleQuoted(databasePath)} AS ${catalog} (READ_ONLY)`)
    }
    // Has to come before the views are made, and before the session is sealed.
    if (wanted.some(({ kind }) => kind === 'xlsx')) {
      await loadExtension(run, 'excel', options?.installExcelExtension)
    }
    const progress = new OpeningProgress(
      wanted.map(({ path }) => path),
      report,
      signal,
    )
    // `beginNext` counts files by position, so views must be made in the order of the paths given
    // to the progress. `finally` stops its timer and reports null even when a view fails.
    const sources = await createViews((view) => {
      progress.beginNext()
      return createView(connection, view, signal)
    }, wanted).finally(() => progress.end())
    if (options?.attach?.length) {
      await loadExtension(run, 'postgres', options.installPostgresExtension)
      for (const attachment of options.attach) await attachPostgres(run, attachment)
    }
    const mainCatalog = await firstCell('SELECT current_database()')
    const timeZone = await firstCell(`SELECT current_setting('TimeZone')`)
    // The user's own files stay readable, since views read them again at each query. The Set drops
    // a path that several views share, as with the sheets of one workbook.
    const paths = new Set([databasePath, ...sources.map(({ path }) => path)])
    const allowed = [...paths].filter((path) => path !== undefined).map(singleQuoted)
    // The order matters: DuckDB refuses to change the allowed paths once external access is off,
    // and refuses further settings once the configuration is locked. Only the time zone can still
    // be set after that.
    await run(`SET allowed_paths = [${allowed.join(', ')}]`)
    await run('SET enable_external_access = false')
    await run(`SET allowed_configs = ['TimeZone']`)
    await run('SET lock_configuration = true')
    const version = (await firstCell('SELECT version()')).replace(/^v/, '')
    // An abort may fall between two statements and interrupt none of them. Throwing here leads to
    // the cleanup instead of handing out a session nobody waits for.
    signal?.throwIfAborted()
    return { instance, connection, mainCatalog, timeZone, sources, version, database: opening }
  } catch (error) {
    opened?.closeSync()
    instance.closeSync()
    throw error
  } finally {
    signal?.removeEventListener('abort', interrupt)
    // Otherwise the timer would go on interrupting the connection after the opening has ended.
    clearInterval(interrupting)
  }
}

function runnersOf(connection: DuckDBConnection) {
  const friendly = (error: unknown) => {
    throw duckdbError(friendlyError(error), error)
  }
  return {
    run: (sql: string) => connection.run(sql).catch(friendly),
    // Always gives a text: a NULL becomes "null", and a result without rows "undefined".
    firstCell: async (sql: string) =>
      String((await connection.runAndReadAll(sql).catch(friendly)).getRowsJson()[0]?.[0]),
  }
}
