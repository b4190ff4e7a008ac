// The structure of the connected database: every object at once, but columns, keys and indexes only of
// the schemas that someone looks into, since reading all of them takes long in a large database.

import { isSystemSchema } from '../../../shared/schema/is-system-schema'
import { engineCaps } from '../../../shared/engines/engine-caps'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { ipc } from '../../base/ipc'
import { errorText } from '../../../shared/errors/error-text'
import type { SliceOf } from '../session/session'
import { remember, remembered } from '../../base/page-storage'
import { toggled } from '../../base/toggled'
import { mergeTables, namesToRead } from '../tables/merge-tables'
import type { SchemaSlice } from '../session/schema'
import { type SessionConfig, defaultSchemaName } from '../tables/default-schema-name'
import { schemasInPath } from '../tables/schema-of-sql'

// The pauses before locked tables are read again. Another transaction may hold its locks for long, and each
// try delays all side reads a little.
const FIRST_LOOK_AGAIN_MS = 3_000
const LAST_LOOK_AGAIN_MS = 60_000
const MOST_TABLES_APART = 200 // more are read sooner with all others

/** The names of the tables and views that were changed. */
type Changed = readonly string[] | 'anything'

interface Refresh {
  readonly config: SessionConfig
  readonly done: Promise<void>
  next?: Promise<void> // the refresh after this one, for all who asked during it
  nextChanged?: Changed
  columnSchemas?: readonly string[] // the schemas whose columns it reads, known once the objects are here
}

export const createSchemaSlice: SliceOf<SchemaSlice> = (set, get, store) => {
  let running: Refresh | undefined
  let changedInTransaction: Changed | undefined
  let lookAgain:
    { readonly timer: ReturnType<typeof setTimeout>; readonly afterMs: number } | undefined
  const columnLoads = new Map<string, { config: SessionConfig; done: Promise<void> }>()
  let nextColumns: { config: SessionConfig; names: string[]; done: Promise<void> } | undefined

  const speaksSql = () => engineCaps(get().activeConfig?.engine).sql
  const isOpen = (config: SessionConfig) => get().activeConfig === config

  // Reads what the user's transaction has changed after its end. Before that, no other session can see it.
  store.subscribe((session, previous) => {
    if (session.activeConfig !== previous.activeConfig) changedInTransaction = undefined
    if (!changedInTransaction || session.txnState !== 'none') return
    const changed = changedInTransaction
    changedInTransaction = undefined
    void refresh(changed)
  })

  /** While other sessions hold locks on tables, reads the schema again later. */
  function expectUnlock(config: SessionConfig, isLocked: boolean): void {
    clearTimeout(lookAgain?.timer)
    const afterMs = lookAgain ? lookAgain.afterMs * 2 : FIRST_LOOK_AGAIN_MS
    lookAgain = undefined
    if (!isLocked || get().txnState !== 'none') return
    const timer = setTimeout(() => void (isOpen(config) && refresh()), afterMs)
    lookAgain = { timer, afterMs: Math.min(afterMs, LAST_LOOK_AGAIN_MS) }
  }

  /** Reads the schema again. Requests that arrive while a refresh runs are served by one more after it. */
  function refresh(changed: Changed = 'anything'): Promise<void> {
    const config = get().activeConfig
    if (get().txnState !== 'none') changedInTransaction = both(changedInTransaction, changed)
    if (running?.config === config) {
      const current = running
      current.nextChanged = both(current.nextChanged, changed)
      return (current.next ??= current.done.then(() =>
        isOpen(config) ? refresh(current.nextChanged) : undefined,
      ))
    }
    const load = changed === 'anything' ? loadSchema(config) : loadTables(config, changed)
    const done = load.finally(() => {
      if (running === started) running = undefined
    })
    const started: Refresh = { config, done }
    running = started
    return done
  }

  async function loadSchema(config: SessionConfig): Promise<void> {
    set({ schemaLoading: true, schemaError: null })
    try {
      const objects = await ipc.conn.introspect({ columns: false })
      if (!isOpen(config)) return
      const names = new Set(objects.schemas.map(({ name }) => name))
      const isThere = (name: string) => names.has(name)
      const current =
        get().currentSchema ?? schemaToStartIn(objects, config, schemasInPath(get())) ?? ''
      const targets = [...new Set([...get().columnSchemas, current])].filter(isThere)
      if (running?.config === config) running.columnSchemas = targets
      // The first list need not wait for the columns, which take several times as long.
      if (!get().schema) {
        set({ schema: withObjects(objects, undefined), currentSchema: current || null })
      }

      const columns = targets.length > 0 ? await loadColumns(targets) : undefined
      if (!isOpen(config)) return
      // The user may have opened one more schema meanwhile.
      const { schema: held, columnSchemas } = get()
      const loaded = withObjects(objects, columns && keepLockedTables(columns, held))
      expectUnlock(config, columns?.lockedTables !== undefined)
      const late = [...columnSchemas].filter((name) => !targets.includes(name) && isThere(name))
      set({
        schema: held ? mergeColumns(loaded, held, late) : loaded,
        columnSchemas: new Set([...targets, ...late]),
      })
    } catch (error) {
      console.error('[ketrel] introspect failed', error)
      if (isOpen(config)) set({ schemaError: errorText(error) })
    } finally {
      if (isOpen(config)) set({ schemaLoading: false })
    }
  }

  async function loadTables(config: SessionConfig, altered: readonly string[]): Promise<void> {
    const before = get()
    const engine = config?.engine
    const names = before.schema ? namesToRead(before.schema, altered, engine) : []
    if (names.length === 0 || names.length > MOST_TABLES_APART || before.schemaError !== null) {
      return loadSchema(config)
    }
    set({ schemaLoading: true })
    const columnSchemas = [...before.columnSchemas]
    try {
      const part = await ipc.conn.introspect({ tables: names, columnSchemas })
      const { schema } = get()
      if (!schema || !isOpen(config)) return
      if (part.lockedTables) expectUnlock(config, true)
      const read = { names, columnSchemas, engine }
      set({
        schema: mergeTables(schema, keepLockedTables(part, schema), read),
        schemaLoading: false,
      })
    } catch (error) {
      console.error('[ketrel] table introspect failed', error)
      if (isOpen(config)) await loadSchema(config)
    }
  }

  /** Reads the columns of all schemas that are asked for at the same moment in one question. */
  function askForColumns(config: SessionConfig, name: string): Promise<void> {
    if (nextColumns?.config === config) {
      nextColumns.names.push(name)
      return nextColumns.done
    }
    const names = [name]
    const done = Promise.resolve().then(() => {
      nextColumns = undefined
      return isOpen(config) ? addColumns(names) : undefined
    })
    nextColumns = { config, names, done }
    return done
  }

  async function addColumns(names: readonly string[]): Promise<void> {
    const config = get().activeConfig
    try {
      const part = await loadColumns(names)
      const { schema, columnSchemas } = get()
      if (!schema || !isOpen(config)) return
      if (part.lockedTables) expectUnlock(config, true)
      set({
        schema: mergeColumns(schema, keepLockedTables(part, schema), names),
        columnSchemas: new Set([...columnSchemas, ...names]),
      })
    } catch (error) {
      console.error('[ketrel] column introspect failed', error)
    }
  }

  return {
    schema: null,
    schemaLoading: false,
    schemaError: null,
    columnSchemas: new Set(),
    expandedSchemas: new Set(),
    activeTable: null,

    async refreshSchema(altered) {
      if (speaksSql()) await refresh(altered)
    },

    async ensureSchemaColumns(name) {
      const { schema, columnSchemas, activeConfig: config } = get()
      if (!speaksSql() || columnSchemas.has(name)) return
      if (!schema?.schemas.some((known) => known.name === name)) return
      if (running?.config === config && running.columnSchemas?.includes(name)) return running.done
      const loading = columnLoads.get(name)
      if (loading?.config === config) return loading.done
      const load = { config, done: askForColumns(config, name) }
      columnLoads.set(name, load)
      await load.done
      if (columnLoads.get(name) === load) columnLoads.delete(name)
    },

    toggleSchema: (name) =>
      set(({ expandedSchemas }) => ({ expandedSchemas: toggled(expandedSchemas, name) })),
  }
}

function both(before: Changed | undefined, changed: Changed): Changed {
  if (before === 'anything' || changed === 'anything') return 'anything'
  return [...(before ?? []), ...changed]
}

const chosenSchemaKey = (connectionId: string) => `ketrel.schema.${connectionId}`

/** Lists this schema first when the connection is opened again. */
export function rememberSchema(connectionId: string, schema: string): void {
  remember(chosenSchemaKey(connectionId), schema)
}

/**
 * The schema whose tables are listed first: the one that the user chose last, or else the one in which SQL runs or,
 * where that is empty, the first with tables.
 */
export function schemaToStartIn(
  { schemas, tables }: Pick<SchemaInfo, 'schemas' | 'tables'>,
  config: SessionConfig,
  path: readonly string[] = [], // in which SQL looks up plain names
): string | undefined {
  // A schema of extensions may come first in the path. In an empty database, the first is where tables are made.
  const ofSql =
    path.find((name) => !isSystemSchema(name) && tables.some(({ schema }) => schema === name)) ??
    path[0]
  const usual = ofSql || defaultSchemaName({ schemas }, config) || schemas[0]?.name
  // On other engines a schema is a database, and who connects to an empty one means that one.
  if (!engineCaps(config?.engine).schemaSwitcher) return usual
  const last = config && remembered(chosenSchemaKey(config.id))
  if (last && schemas.some(({ name }) => name === last)) return last
  const used = new Set(tables.map(({ schema }) => schema))
  if (usual === undefined || used.has(usual)) return usual
  return schemas.find(({ name }) => used.has(name))?.name ?? usual
}

/** The columns, keys and indexes of the named schemas are replaced; everything else stays. */
export function mergeColumns(
  base: SchemaInfo,
  part: SchemaInfo,
  names: readonly string[],
): SchemaInfo {
  const replaced = new Set(names)
  const merged = <Entry extends { schema: string }>(before: Entry[] = [], after: Entry[] = []) => [
    ...before.filter(({ schema }) => !replaced.has(schema)),
    ...after.filter(({ schema }) => replaced.has(schema)),
  ]
  return {
    ...base,
    columns: merged(base.columns, part.columns),
    foreignKeys: merged(base.foreignKeys, part.foreignKeys),
    indexes: merged(base.indexes, part.indexes),
    ...(part.constraints && { constraints: merged(base.constraints, part.constraints) }),
  }
}

/** Keeps what was known of tables that others are changing, since the server could not tell all of it. */
function keepLockedTables(read: SchemaInfo, held: SchemaInfo | null): SchemaInfo {
  const { lockedTables = [] } = read
  const isKept = ({ schema, table }: { schema: string; table: string }) =>
    lockedTables.some((locked) => locked.schema === schema && locked.name === table) &&
    held?.columns.some((column) => column.schema === schema && column.table === table) === true
  if (!held || lockedTables.length === 0) return read
  const kept = <Entry extends { schema: string; table: string }>(
    now: Entry[] = [],
    before: Entry[] = [],
  ) => [...now.filter((entry) => !isKept(entry)), ...before.filter(isKept)]
  return {
    ...read,
    columns: kept(read.columns, held.columns),
    indexes: kept(read.indexes, held.indexes),
    constraints: kept(read.constraints, held.constraints),
  }
}

function loadColumns(names: readonly string[]): Promise<SchemaInfo> {
  return ipc.conn.introspect({ objects: false, columnSchemas: [...names] })
}

function withObjects(objects: SchemaInfo, columns: SchemaInfo | undefined): SchemaInfo {
  return {
    ...objects,
    columns: columns?.columns ?? [],
    foreignKeys: columns?.foreignKeys ?? [],
    indexes: columns?.indexes ?? [],
    ...(columns?.constraints && { constraints: columns.constraints }),
  }
}
