// What a diagram of the schema shows: a card for each table, and an edge for each column of a foreign key.

import type { SchemaInfo, SchemaTable } from '../../../shared/schema/schema-info'

/** With `tables`, those tables whatever their schema; else the tables of `schema`; else all. */
export interface ErScope {
  readonly schema?: string
  readonly tables?: readonly string[] // ids
}

export interface ErGraph {
  readonly nodes: readonly ErNode[]
  readonly edges: readonly ErEdge[]
}

export interface ErNode {
  readonly id: string
  readonly schema: string
  readonly name: string
  readonly kind: SchemaTable['kind']
  readonly columns: readonly ErColumn[]
}

export interface ErColumn {
  readonly name: string
  readonly type: string
  readonly pk: boolean
  readonly fk: boolean // also when the table that it refers to is not shown
  readonly nullable: boolean
}

export interface ErEdge {
  readonly id: string
  readonly from: string // the table that refers
  readonly fromColumn: string
  readonly to: string
  readonly toColumn: string
}

export function nodeId(schema: string, name: string): string {
  return `${schema}.${name}`
}

export function buildErGraph(schema: SchemaInfo, scope: ErScope): ErGraph {
  const listed = scope.tables && new Set(scope.tables)
  const tables = schema.tables.filter((table) => {
    if (table.partitionOf || table.kind === 'view' || table.kind === 'matview') return false
    if (listed) return listed.has(nodeId(table.schema, table.name))
    return scope.schema === undefined || table.schema === scope.schema
  })
  const columns = new Map(
    tables.map((table): [string, ErColumn[]] => [nodeId(table.schema, table.name), []]),
  )

  const edges = new Map<string, ErEdge>()
  const referring = new Set<string>()
  const columnKey = (table: string, column: string) => JSON.stringify([table, column])
  for (const key of schema.foreignKeys) {
    const from = nodeId(key.schema, key.table)
    const to = nodeId(key.refSchema, key.refTable)
    referring.add(columnKey(from, key.column))
    if (!columns.has(from) || !columns.has(to)) continue
    const id = `${from}.${key.column}->${to}.${key.refColumn}`
    const edge = { id, from, fromColumn: key.column, to, toColumn: key.refColumn }
    if (!edges.has(id)) edges.set(id, edge)
  }

  for (const column of schema.columns.toSorted((one, other) => one.ordinal - other.ordinal)) {
    const table = nodeId(column.schema, column.table)
    columns.get(table)?.push({
      name: column.name,
      type: column.dataType,
      pk: column.isPrimaryKey,
      fk: referring.has(columnKey(table, column.name)),
      nullable: column.isNullable,
    })
  }

  const nodes = tables.map(({ schema, name, kind }) => {
    const id = nodeId(schema, name)
    return { id, schema, name, kind, columns: columns.get(id) ?? [] }
  })
  return { nodes, edges: [...edges.values()] }
}

/** Returns the tables that have the searched text in their name or in the name of a column. */
export function matchNodes(nodes: readonly ErNode[], search: string): ReadonlySet<string> {
  const wanted = search.trim().toLowerCase()
  if (!wanted) return new Set()
  const matches = ({ name }: { name: string }) => name.toLowerCase().includes(wanted)
  return new Set(
    nodes.filter((node) => matches(node) || node.columns.some(matches)).map(({ id }) => id),
  )
}

/** The table itself, and all that it refers to or that refer to it. */
export function neighbourhood(edges: readonly ErEdge[], id: string): ReadonlySet<string> {
  const linked = edges.filter(({ from, to }) => from === id || to === id)
  return new Set([id, ...linked.flatMap(({ from, to }) => [from, to])])
}
