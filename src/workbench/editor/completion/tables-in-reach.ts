// The columns that can be named at the caret, and the tables that foreign keys connect with those already
// there.

import type { SqlEngine } from '../../../shared/engines/engine-caps'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { SchemaForeignKey, SchemaTable } from '../../../shared/schema/schema-info'
import { groupBy } from '../../base/group-by'
import { needsQuotes } from './plain-names'
import { rowsOfFunction } from './rows-of-function'
import type { SchemaIndex, TableName } from './schema-index'
import type { CaretPlace, Query, TableCall, TableRef } from './statement-scope'

export interface ReachedColumn {
  readonly name: string
  readonly type?: string
  readonly table?: string
}

export interface Join {
  readonly table: TableName
  readonly alias: string
  readonly condition: string
}

export function tablesInReachOf(
  { engine, currentSchema }: { engine: SqlEngine; currentSchema: string | undefined },
  place: CaretPlace,
  index: SchemaIndex | null,
) {
  const { quoteIdent } = dialectFor(engine)
  const schemasToLoad = new Set<string>()
  const refs = tablesInReach(place.query)

  function realTable({ path }: TableRef): SchemaTable | undefined {
    const name = path.at(-1)
    if (name === undefined || place.commonTables.has(name.toLowerCase())) return undefined
    return index?.tableNamed(name, path.at(-2) ?? currentSchema)
  }

  function columnsOfTable(table: TableName): ReachedColumn[] {
    const columns = index?.columnsOf(table) ?? []
    if (columns.length === 0) schemasToLoad.add(table.schema)
    return columns.map(({ name, dataType }) => ({ name, type: dataType, table: table.name }))
  }

  function columnsOfRef(ref: TableRef, depth = 0): readonly ReachedColumn[] {
    const common = place.commonTables.get(ref.path.at(-1)?.toLowerCase() ?? '')
    const query = ref.columns ?? common?.columns
    const table = query ? undefined : realTable(ref)
    const columns = query && depth <= 8 ? columnsOfQuery(query, nameOf(ref), depth + 1) : []
    const own = table ? columnsOfTable(table) : ref.call ? columnsOfCall(ref.call) : columns
    return renamed(renamed(own, common?.columnNames), ref.columnNames).filter(({ name }) => name)
  }

  /** Empty where the schema does not say, or where functions of that name return different rows. */
  function columnsOfCall({ path, hasNumbers }: TableCall): readonly ReachedColumn[] {
    const functions = index?.functionsNamed(path.at(-1)!, path.at(-2)) ?? []
    const [rows, ...others] = new Map(
      functions.map(rowsOfFunction).map((rows) => [JSON.stringify(rows), rows]),
    ).values()
    if (!rows || others.length > 0) return []
    const table =
      rows.table && index?.tableNamed(rows.table.name, rows.table.schema ?? currentSchema)
    const columns = table ? columnsOfTable(table) : (rows.columns ?? [])
    const isNumbered = hasNumbers && columns.length > 0
    return isNumbered ? [...columns, { name: 'ordinality', type: 'bigint' }] : columns
  }

  function renamed(
    columns: readonly ReachedColumn[],
    names: readonly string[] = [],
  ): readonly ReachedColumn[] {
    return [
      ...names.map((name, index) => ({ ...columns[index], name })),
      ...columns.slice(names.length),
    ]
  }

  function columnsOfQuery(query: Query, table: string, depth: number): ReachedColumn[] {
    return query.output.flatMap((column) => {
      if ('name' in column) return [{ name: column.name, table }]
      const sources = query.tables.filter(
        (ref) => column.allOf === undefined || isCalled(ref, column.allOf),
      )
      return sources.flatMap((ref) => columnsOfRef(ref, depth))
    })
  }

  function keysBetween(table: TableName, other: SchemaTable): readonly SchemaForeignKey[] {
    const joins = (key: SchemaForeignKey) =>
      (isTable(table, key.schema, key.table) && isTable(other, key.refSchema, key.refTable)) ||
      (isTable(other, key.schema, key.table) && isTable(table, key.refSchema, key.refTable))
    return index?.keysOf(table).filter(joins) ?? []
  }

  /** One condition for each foreign key, with all of its columns. */
  function conditionsBetween(table: TableName, name: string, other: SchemaTable, ref: TableRef) {
    const keys = keysBetween(table, other)
    const byConstraint = groupBy(keys, (key) => key.constraint ?? `${key.table}.${key.column}`)
    return [...byConstraint.values()].map((columns) =>
      columns
        .map((key) => {
          const pointsAway = isTable(table, key.schema, key.table)
          const own = pointsAway ? key.column : key.refColumn
          const others = pointsAway ? key.refColumn : key.column
          return `${plainOrQuoted(name)}.${plainOrQuoted(own)} = ${plainOrQuoted(nameOf(ref))}.${plainOrQuoted(others)}`
        })
        .join(' AND '),
    )
  }

  /** Returns the names that the select list gives to its values. ORDER BY and GROUP BY can use them. */
  function resultColumns(): ReachedColumn[] {
    if (place.clause !== 'order' && place.clause !== 'group') return []
    const names = place.query.output.flatMap((column) => ('name' in column ? [column.name] : []))
    return names
      .filter((name) => name && names.indexOf(name) === names.lastIndexOf(name))
      .map((name) => ({ name }))
  }

  function plainOrQuoted(name: string): string {
    return needsQuotes(name, engine) ? quoteIdent(name) : name
  }

  return {
    schemasToLoad,
    /** Whether we know all columns that can be named here. We do not while a select list has no FROM yet. */
    isKnown: () =>
      place.qualifier.length > 0 ||
      (refs.length > 0 && refs.every((ref) => columnsOfRef(ref).length > 0)),
    aliases: () => refs.map(nameOf).filter((name) => name !== ''),

    /** Returns the columns that can be named here, with the table's name where two tables share a column name. */
    columns(): { column: ReachedColumn; owner: string | undefined }[] {
      const bare = (columns: readonly ReachedColumn[]) =>
        columns.map((column) => ({ column, owner: undefined }))
      if (place.expects === 'column-list') {
        if (place.clause !== 'using')
          return bare(refs.slice(0, 1).flatMap((ref) => columnsOfRef(ref)))
        const joined = place.query.tables.at(-1)
        const others = place.query.tables.slice(0, -1).flatMap((ref) => columnsOfRef(ref))
        const isShared = (column: ReachedColumn) => others.some(({ name }) => name === column.name)
        return bare(joined ? columnsOfRef(joined).filter(isShared) : [])
      }
      const found = refs.flatMap((ref) => columnsOfRef(ref).map((column) => ({ column, ref })))
      const times = groupBy(found, ({ column }) => column.name.toLowerCase())
      const results = resultColumns().filter(
        ({ name }) => place.clause === 'order' || !times.has(name.toLowerCase()),
      )
      const named = new Set(results.map(({ name }) => name))
      return [
        ...bare(results),
        ...found
          .filter(({ column }) => !named.has(column.name))
          .map(({ column, ref }) => {
            const isShared = (times.get(column.name.toLowerCase())?.length ?? 0) > 1
            return { column, owner: isShared ? nameOf(ref) || undefined : undefined }
          }),
      ]
    },

    /** The columns of what stands before the dot; undefined when that is no table. */
    tableCalled(qualifier: readonly string[]): readonly ReachedColumn[] | undefined {
      const name = qualifier.at(-1)!
      const ref = refs.find((candidate) => isCalled(candidate, name))
      if (ref && qualifier.length === 1) return columnsOfRef(ref)
      if (qualifier.length === 1 && index?.schemaNamed(name) !== undefined) return undefined
      const table = index?.tableNamed(name, qualifier.at(-2) ?? currentSchema)
      return table && columnsOfTable(table)
    },

    /** The tables that a foreign key connects with one that is already there. */
    joins(): Join[] {
      const taken = new Set(refs.map((ref) => nameOf(ref).toLowerCase()))
      return refs.flatMap((ref) => {
        const table = realTable(ref)
        if (!table || !index) return []
        if (index.columnsOf(table).length === 0) schemasToLoad.add(table.schema)
        const others = index
          .keysOf(table)
          .map((key) =>
            isTable(table, key.schema, key.table)
              ? { schema: key.refSchema, name: key.refTable }
              : { schema: key.schema, name: key.table },
          )
        // Partitions are left out: a join with one of them would silently miss the rows of the others.
        const whole = others.filter((other) => {
          const named = index.tablesIn(other.schema).find(({ name }) => name === other.name)
          return !named?.partitionOf
        })
        const distinct = new Map(whole.map((other) => [`${other.schema}.${other.name}`, other]))
        return [...distinct.values()].flatMap((other) => {
          const alias = freeAlias(other.name, taken)
          return conditionsBetween(other, alias, table, ref).map((condition) => ({
            table: other,
            alias,
            condition,
          }))
        })
      })
    },

    /** Returns the conditions for the ON of the table that was joined last. */
    conditions(): string[] {
      const joined = place.query.tables.at(-1)
      const table = joined && realTable(joined)
      if (!joined || !table) return []
      return place.query.tables.slice(0, -1).flatMap((ref) => {
        const other = realTable(ref)
        return other ? conditionsBetween(table, nameOf(joined), other, ref) : []
      })
    },
  }
}

function tablesInReach(query: Query): TableRef[] {
  const refs: TableRef[] = []
  for (let at: Query | undefined = query; at; at = at.parent) {
    const nearer = new Set(refs.map(nameOf)) // tables further out with the same name are hidden
    refs.push(...at.tables.filter((ref) => nameOf(ref) === '' || !nearer.has(nameOf(ref))))
  }
  return refs
}

function nameOf({ alias, path }: TableRef): string {
  return alias ?? path.at(-1) ?? ''
}

function isCalled(ref: TableRef, name: string): boolean {
  return nameOf(ref).toLowerCase() === name.toLowerCase()
}

function isTable({ schema, name }: TableName, otherSchema: string, other: string): boolean {
  return schema === otherSchema && name === other
}

/** "oi" for order_items, "oi2" when that is taken. */
function freeAlias(table: string, taken: ReadonlySet<string>): string {
  const initials = table
    .split(/[^A-Za-z]+/)
    .map((part) => part[0] ?? '')
    .join('')
    .toLowerCase()
  const short = initials || 't'
  for (let number = 1; ; number++) {
    const alias = number === 1 ? short : `${short}${number}`
    if (!taken.has(alias) && !NOT_ALIASES.has(alias)) return alias
  }
}

const NOT_ALIASES = new Set(['as', 'by', 'do', 'if', 'in', 'is', 'no', 'of', 'on', 'or', 'to'])
