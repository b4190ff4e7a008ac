// What is known of the tables that a migration touches: from the schema that was read, and from what the
// script itself has created before.

import type { SchemaColumn, SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'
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
}

export interface KnownIndex {
  readonly name: string
  readonly primary: boolean
  readonly columns: readonly (string | null)[]
  readonly partial: boolean
}

/** A schema may hold thousands of tables and most texts touch none, so each is read when it is asked for. */
export class KnownTables {
  readonly #tablesByName = once(() => groupBy(this.schema?.tables ?? [], ({ name }) => name))
  readonly #columnsByTable = once(() => groupBy(this.schema?.columns ?? [], ({ table }) => table))
  readonly #indexesByTable = once(() => groupBy(this.schema?.indexes ?? [], ({ table }) => table))
  readonly #indexesByName = once(() => groupBy(this.schema?.indexes ?? [], ({ name }) => name))
  readonly #functions = once(() => new Set(this.schema?.routines.map(({ name }) => name)))
  readonly #domains = once(() => {
    const domains = this.schema?.types.filter(({ kind }) => kind === 'domain')
    return new Set(domains?.map(({ name }) => name))
  })
  readonly #read = new Map<SchemaTable, KnownTable>()

  private constructor(private readonly schema: SchemaInfo | null) {}

  static readonly none = new KnownTables(null)

  static of(schema: SchemaInfo | null): KnownTables {
    if (!schema) return KnownTables.none
    const known = seen.get(schema) ?? new KnownTables(schema)
    seen.set(schema, known)
    return known
  }

  /** Without a schema, the table that the search path most likely finds. */
  find({ schema, name }: Pick<RelationName, 'schema' | 'name'>): KnownTable | undefined {
    const tables = this.#tablesByName().get(name) ?? []
    const table =
      schema === undefined
        ? (tables.find((table) => table.schema === 'public') ?? tables[0])
        : tables.find((table) => table.schema === schema)
    if (!table) return undefined
    const known = this.#read.get(table) ?? this.#readTable(table)
    this.#read.set(table, known)
    return known
  }

  ofIndex(name: string): KnownTable | undefined {
    const index = this.#indexesByName().get(name)?.at(-1)
    return index && this.find({ schema: index.schema, name: index.table })
  }

  isDomain(type: string): boolean {
    return this.#domains().has(plainName(type))
  }

  isOwnFunction(name: string): boolean {
    return this.#functions().has(plainName(name))
  }

  #readTable({ schema, name, kind }: SchemaTable): KnownTable {
    const own = <Part extends { schema: string }>(byTable: ReadonlyMap<string, readonly Part[]>) =>
      (byTable.get(name) ?? []).filter((part) => part.schema === schema)
    return {
      schema,
      name,
      isPartitioned: kind === 'partitioned',
      columns: new Map(own(this.#columnsByTable()).map((column) => [column.name, column])),
      indexes: own(this.#indexesByTable()).map(({ name, primary, definition }) => {
        const index = parseDdl(definition)
        const { columns = [], partial = false } = index?.kind === 'createIndex' ? index : {}
        return { name, primary, columns, partial }
      }),
    }
  }
}

const seen = new WeakMap<SchemaInfo, KnownTables>()

function plainName(written: string): string {
  const name = written.slice(written.lastIndexOf('.') + 1).trim()
  return name.startsWith('"') ? name.slice(1, -1) : name.toLowerCase()
}
