// What the schema says about the tables that a migration touches. What the script itself has changed before
// is in `ScriptContext`.

import type {
  SchemaColumn,
  SchemaForeignKey,
  SchemaInfo,
  SchemaTable,
} from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import { once } from '../../base/once'
import { parseDdl } from './parse-ddl'
import type { RelationName } from './token-reader'

export interface KnownTable {
  readonly schema: string
  readonly name: string
  readonly isPartitioned: boolean
  readonly columns: ReadonlyMap<string, SchemaColumn> // empty while they are not loaded
  readonly indexes: readonly KnownIndex[]
  readonly foreignKeys: readonly KnownForeignKey[]
  readonly referencedBy: readonly KnownForeignKey[] // of the schemas that are loaded
  readonly partitionOf?: TableName | undefined
  readonly defaultPartition?: TableName | undefined
}

export type TableName = Pick<SchemaTable, 'schema' | 'name'>

/**
 * The two lists of columns run in parallel: `columns[i]` points to `toColumns[i]`.
 */
export interface KnownForeignKey {
  readonly constraint?: string | undefined
  readonly from: TableName
  readonly columns: readonly string[]
  readonly to: TableName
  readonly toColumns: readonly string[]
}

export interface KnownIndex {
  readonly name: string
  readonly primary: boolean
  readonly columns: readonly (string | null)[]
  readonly partial: boolean
}

/** A schema may hold thousands of tables and most texts touch none, so each is read when it is asked for. */
export class KnownTables {
  /**
   * These fields hold closures, so `this.schema` is read at the first call, when the constructor
   * has already set it. The groups go by bare name, and whoever reads them has to tell the schemas
   * apart.
   */
  readonly #tablesByName = once(() => groupBy(this.schema?.tables ?? [], ({ name }) => name))
  readonly #columnsByTable = once(() => groupBy(this.schema?.columns ?? [], ({ table }) => table))
  readonly #indexesByTable = once(() => groupBy(this.schema?.indexes ?? [], ({ table }) => table))
  readonly #indexesByName = once(() => groupBy(this.schema?.indexes ?? [], ({ name }) => name))
  readonly #keys = once(() => readForeignKeys(this.schema?.foreignKeys ?? []))
  readonly #keysByTable = once(() => groupBy(this.#keys(), ({ from }) => from.name))
  readonly #keysByTarget = once(() => groupBy(this.#keys(), ({ to }) => to.name))
  /**
   * Keyed by the parent, not by the partition itself, so that #readTable can look up the default
   * partition of the table it reads.
   */
  readonly #defaultPartitions = once(() =>
    groupBy(this.schema?.tables.filter((table) => table.partitionOf?.isDefault) ?? [], (table) =>
      nameKey(table.partitionOf!),
    ),
  )
  readonly #functions = once(() => groupBy(this.schema?.routines ?? [], ({ name }) => name))
  readonly #domains = once(() => {
    const domains = this.schema?.types.filter(({ kind }) => kind === 'domain')
    return new Set(domains?.map(({ name }) => name))
  })
  /**
   * Keeps one KnownTable for each table, so repeated calls of `find` return the same object.
   * `withType` relies on this to drop duplicates.
   */
  readonly #read = new Map<SchemaTable, KnownTable>()

  private constructor(
    private readonly schema: SchemaInfo | null,
    private readonly path: readonly string[],
  ) {}

  /**
   * Shared by all callers that have no schema. Its lookups find nothing, and its lists are empty.
   */
  static readonly none = new KnownTables(null, [])

  /** `path`: the schemas in which the server looks up plain names. */
  static of(schema: SchemaInfo | null, path: readonly string[] = USUAL_PATH): KnownTables {
    if (!schema) return KnownTables.none
    const before = seen.get(schema)
    // The path is compared by identity, so an equal but newly made array leads to a new object
    // with nothing read yet. One object is kept for each schema, the one for the latest path.
    const known = before?.path === path ? before : new KnownTables(schema, path)
    seen.set(schema, known)
    return known
  }

  /** Without a schema, the table that the search path finds. */
  find({ schema, name }: Pick<RelationName, 'schema' | 'name'>): KnownTable | undefined {
    const tables = this.#tablesByName().get(name) ?? []
    // With a schema, only an exact match counts. Without one, the path decides, and a table
    // outside the path is the last resort. With the path `app, public` and `users` in both, the
    // result is `app.users`.
    const table =
      schema === undefined
        ? (this.#firstInPath(tables) ?? tables[0])
        : tables.find((table) => table.schema === schema)
    if (!table) return undefined
    const known = this.#read.get(table) ?? this.#readTable(table)
    this.#read.set(table, known)
    return known
  }

  /** The schemas that have a table, a view or a type of this name. */
  schemasOf(name: string): string[] {
    const types = (this.schema?.types ?? []).filter((type) => type.name === name)
    const all = [...(this.#tablesByName().get(name) ?? []), ...types]
    return [...new Set(all.map(({ schema }) => schema))]
  }

  /**
   * Views and other kinds of relation are left out.
   */
  inSchema(name: string): TableName[] {
    return (this.schema?.tables ?? []).filter(
      ({ schema, kind }) => schema === name && (kind === 'table' || kind === 'partitioned'),
    )
  }

  /** The tables with a column of this type, of the schemas that are loaded. */
  withType(type: string): KnownTable[] {
    // Arrays of the type count as well: `public.mood[]` loses its brackets and its schema and
    // matches `mood`. The schema of the type plays no part.
    const isMeant = ({ dataType }: SchemaColumn) =>
      plainName(dataType.replace(/\[\]$/, '')) === type
    const columns = (this.schema?.columns ?? []).filter(isMeant)
    const tables = columns.flatMap(({ schema, table }) => this.find({ schema, name: table }) ?? [])
    return [...new Set(tables)]
  }

  ofIndex(name: string): KnownTable | undefined {
    // The name comes without a schema, so several indexes may share it. The last one listed is
    // taken.
    const index = this.#indexesByName().get(name)?.at(-1)
    return index && this.find({ schema: index.schema, name: index.table })
  }

  isDomain(type: string): boolean {
    return this.#domains().has(plainName(type))
  }

  isOwnFunction(name: string): boolean {
    return this.#functions().has(plainName(name))
  }

  /** Whether a function of the user may return another value for each row. One of that name is enough. */
  isVolatileFunction(name: string): boolean {
    const functions = this.#functions().get(plainName(name)) ?? []
    // A function without the flag counts as volatile, which is also what PostgreSQL assumes of a
    // function that declares nothing. An unknown name gives false, so isOwnFunction is needed to
    // tell it from a known function that is not volatile.
    return functions.some(({ isVolatile = true }) => isVolatile)
  }

  #firstInPath(tables: readonly SchemaTable[]): SchemaTable | undefined {
    // Walks the path and not the tables, so that the order of the path decides. If no schema
    // matches, `place` is undefined, the next line finds nothing, and `find` falls back.
    const place = this.path.find((name) => tables.some(({ schema }) => schema === name))
    return tables.find(({ schema }) => schema === place)
  }

  #readTable({ schema, name, kind, partitionOf }: SchemaTable): KnownTable {
    const isThis = (table: TableName) => table.schema === schema
    // Narrows a group to this schema. Without it, `public.users` would also get the columns and
    // indexes of `audit.users`.
    const own = <Part extends { schema: string }>(byTable: ReadonlyMap<string, readonly Part[]>) =>
      (byTable.get(name) ?? []).filter((part) => part.schema === schema)
    return {
      schema,
      name,
      isPartitioned: kind === 'partitioned',
      columns: new Map(own(this.#columnsByTable()).map((column) => [column.name, column])),
      indexes: own(this.#indexesByTable()).map(({ name, primary, definition }) => {
        // Columns and the partial flag come from parsing the definition of the index. If that does
        // not yield a CREATE INDEX, the index stays in the list with no columns and as not
        // partial.
        const index = parseDdl(definition)
        const { columns = [], partial = false } = index?.kind === 'createIndex' ? index : {}
        return { name, primary, columns, partial }
      }),
      foreignKeys: (this.#keysByTable().get(name) ?? []).filter(({ from }) => isThis(from)),
      referencedBy: (this.#keysByTarget().get(name) ?? []).filter(({ to }) => isThis(to)),
      partitionOf: partitionOf ?? undefined,
      defaultPartition: this.#defaultPartitions().get(nameKey({ schema, name }))?.[0],
    }
  }
}

/** Returns whole foreign keys. The schema has one entry for each column of a key. */
function readForeignKeys(entries: readonly SchemaForeignKey[]): KnownForeignKey[] {
  // An entry without a constraint name is grouped by its column and so becomes a key of its own.
  // Entries a→x and b→y of one named constraint become one key with the columns a, b and the
  // targets x, y, in the order of the entries.
  const keys = groupBy(entries, (entry) =>
    JSON.stringify([entry.schema, entry.table, entry.constraint ?? entry.column]),
  )
  return [...keys.values()].map((parts) => {
    const { schema, table, refSchema, refTable, constraint } = parts[0]!
    return {
      constraint,
      from: { schema, name: table },
      columns: parts.map(({ column }) => column),
      to: { schema: refSchema, name: refTable },
      toColumns: parts.map(({ refColumn }) => refColumn),
    }
  })
}

/**
 * JSON keeps the two parts apart. Joined by a dot, the schema `a.b` with table `c` would give the
 * same key as the schema `a` with table `b.c`.
 */
export function nameKey({ schema, name }: TableName): string {
  return JSON.stringify([schema, name])
}

const USUAL_PATH = ['public']
const seen = new WeakMap<SchemaInfo, KnownTables>()

/**
 * Brings a written name into the form in which the schema stores it: `public.Mood` becomes `mood`,
 * as PostgreSQL folds unquoted names, while `public."Mood"` becomes `Mood`. Without a dot,
 * lastIndexOf gives -1 and the slice starts at 0, so the whole name is kept.
 */
function plainName(written: string): string {
  const name = written.slice(written.lastIndexOf('.') + 1).trim()
  return name.startsWith('"') ? name.slice(1, -1) : name.toLowerCase()
}
