// What is known of the tables that a migration touches: from the schema that was read, and from what the
// script itself has created before.

import type { SchemaColumn, SchemaInfo } from '../../shared/schema/schema-info'
import { groupBy } from '../editor/completion/group-by'
import { parseDdl } from './parse-ddl'
import type { RelationName } from './token-reader'

export interface KnownTable {
  readonly schema: string
  readonly name: string
  readonly isPartitioned: boolean
  readonly columns: ReadonlyMap<string, SchemaColumn> // empty while they are not loaded
  /**
   * Worked out at the first read, so copying a table with a spread would parse its indexes.
   */
  readonly indexes: readonly KnownIndex[]
}

export interface KnownIndex {
  readonly name: string
  readonly primary: boolean
  readonly columns: readonly (string | null)[]
  readonly partial: boolean
}

export class KnownTables {
  private constructor(
    private readonly byName: ReadonlyMap<string, readonly KnownTable[]>,
    private readonly tableByIndex: ReadonlyMap<string, KnownTable>,
    private readonly domains: ReadonlySet<string>,
    private readonly functions: ReadonlySet<string>,
  ) {}

  /**
   * Stands for a missing schema: lookups give undefined and the checks give false, so callers need
   * no case of their own for null.
   */
  static readonly none = new KnownTables(new Map(), new Map(), new Set(), new Set())

  /** Read once for each schema, which may hold thousands of tables. */
  static of(schema: SchemaInfo | null): KnownTables {
    if (!schema) return KnownTables.none
    // The key is the schema object itself, not its content: a schema loaded again is a new object
    // and is read anew.
    let known = seen.get(schema)
    if (!known) {
      known = KnownTables.read(schema)
      seen.set(schema, known)
    }
    return known
  }

  private static read(schema: SchemaInfo): KnownTables {
    const columns = groupBy(schema.columns, keyOf)
    const indexes = groupBy(schema.indexes ?? [], keyOf)
    const tables = schema.tables.map(({ schema, name, kind }): KnownTable => {
      const key = `${schema}.${name}`
      return {
        schema,
        name,
        isPartitioned: kind === 'partitioned',
        columns: new Map(columns.get(key)?.map((column) => [column.name, column])),
        // Few tables are asked about, and reading the definitions of all indexes takes its time.
        get indexes() {
          const read = (indexes.get(key) ?? []).map(({ name, primary, definition }) => {
            const index = parseDdl(definition)
            // A definition that does not parse as CREATE INDEX still leaves its index in the list,
            // with no columns and not partial.
            const { columns = [], partial = false } = index?.kind === 'createIndex' ? index : {}
            return { name, primary, columns, partial }
          })
          // Puts the finished array in place of the getter, so later reads parse nothing. A plain
          // assignment would throw, as the property has no setter.
          Object.defineProperty(this, 'indexes', { value: read })
          return read
        },
      }
    })
    const byKey = new Map(tables.map((table) => [`${table.schema}.${table.name}`, table]))
    const tableByIndex = new Map<string, KnownTable>()
    for (const index of schema.indexes ?? []) {
      const table = byKey.get(keyOf(index))
      // The key is the bare index name, so of two indexes with the same name in different schemas
      // the later one stays. An index whose table is not listed is left out.
      if (table) tableByIndex.set(index.name, table)
    }
    return new KnownTables(
      groupBy(tables, ({ name }) => name),
      tableByIndex,
      new Set(schema.types.filter(({ kind }) => kind === 'domain').map(({ name }) => name)),
      new Set(schema.routines.map(({ name }) => name)),
    )
  }

  /** Without a schema, the table that the search path most likely finds. */
  find({ schema, name }: RelationName): KnownTable | undefined {
    // With orders in audit and public, the bare name gives the one in public; with audit alone,
    // that one. A schema that is given must match, or the result is undefined.
    const tables = this.byName.get(name) ?? []
    if (schema !== undefined) return tables.find((table) => table.schema === schema)
    return tables.find((table) => table.schema === 'public') ?? tables[0]
  }

  ofIndex(name: string): KnownTable | undefined {
    return this.tableByIndex.get(name)
  }

  isDomain(type: string): boolean {
    return this.domains.has(plainName(type))
  }

  isOwnFunction(name: string): boolean {
    return this.functions.has(plainName(name))
  }
}

/**
 * Held weakly, so an entry does not keep a schema alive that nothing else uses.
 */
const seen = new WeakMap<SchemaInfo, KnownTables>()

/**
 * Must build the same text as the keys written out in read, or columns and indexes would not find
 * their table.
 */
const keyOf = ({ schema, table }: { schema: string; table: string }) => `${schema}.${table}`

/**
 * Follows how PostgreSQL folds names: public.Email becomes email, while public."Email" stays Email
 * without its quotes.
 */
function plainName(written: string): string {
  const name = written.slice(written.lastIndexOf('.') + 1).trim()
  return name.startsWith('"') ? name.slice(1, -1) : name.toLowerCase()
}
