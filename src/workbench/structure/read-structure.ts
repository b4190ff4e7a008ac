// A PostgreSQL table as it is now, from the same catalog query as its definition.

import { errorText } from '../../shared/errors/error-text'
import type { Row } from '../../shared/results/query-result'
import { catalogText, run } from '../base/run-catalog-query'
import { buildTableDdlSql } from './scripts/postgres-table-definition'

export interface TableStructure {
  readonly isTable: boolean // false for a view or a foreign table, which cannot be changed here
  readonly columns: readonly CatalogColumn[]
  readonly constraints: readonly CatalogConstraint[]
  readonly indexes: readonly CatalogIndex[]
}

export interface CatalogColumn {
  readonly name: string
  readonly type: string
  readonly domainOf?: string // the type that a domain is based on
  readonly nullable: boolean
  readonly default: string // as the server writes it; empty for none
  readonly generated: string // GENERATED …, in place of a default
  readonly comment: string
  readonly primaryKey: boolean
  readonly unique: boolean // by a constraint on this column alone
  readonly references: ForeignKeyTarget | null
}

export interface CatalogConstraint {
  readonly name: string
  readonly type: 'primary' | 'foreign' | 'unique' | 'check' | 'exclude'
  readonly definition: string
  readonly columns: readonly string[]
  readonly target: ForeignKeyTarget | null
}

export interface ForeignKeyTarget {
  readonly schema: string
  readonly table: string
  readonly columns: readonly string[]
}

export interface CatalogIndex {
  readonly name: string
  readonly definition: string
  readonly ofConstraint: boolean // belongs to the constraint of the same name, and is dropped with it
  readonly method: string
  readonly unique: boolean
  readonly valid: boolean // false after a build that failed: the server keeps it up, but never uses it
  readonly columns: readonly string[]
  readonly condition: string | null
}

export type LoadedStructure =
  | { readonly state: 'loaded'; readonly structure: TableStructure }
  | { readonly state: 'failed'; readonly message: string }

/** On the user's own session, so that their uncommitted changes show. */
export async function readStructure(schema: string, table: string): Promise<LoadedStructure> {
  const { sql, params } = buildTableDdlSql(schema, table)
  try {
    return { state: 'loaded', structure: structureFrom(await run(sql, params)) }
  } catch (error) {
    return { state: 'failed', message: errorText(error) }
  }
}

/** From the rows that the server answers to `buildTableDdlSql`. */
export function structureFrom(rows: readonly Row[]): TableStructure {
  const parts = (...kinds: string[]) =>
    rows
      .filter(([kind]) => kinds.includes(kind as string))
      .map(([kind, , ...cells]) => {
        const [name = '', definition = '', detail = '', comment = '', facts = ''] =
          cells.map(catalogText)
        return { kind, name, definition, detail, comment, facts: facts && JSON.parse(facts) }
      })

  const constraints = parts('con', 'key').map(({ name, definition, detail, facts }) => ({
    name,
    definition,
    type: CONSTRAINT_TYPES[detail]!,
    ...(facts as Pick<CatalogConstraint, 'columns' | 'target'>),
  }))
  const keys = (type: CatalogConstraint['type']) =>
    constraints.filter((constraint) => constraint.type === type)

  const columns = parts('col').map(({ name, comment, facts }): CatalogColumn => {
    const { type, domainOf, nullable, value } = facts as ColumnFacts
    const isDefault = value?.startsWith(DEFAULT) === true
    const holds = ({ columns }: CatalogConstraint) => columns.includes(name)
    return {
      name,
      type,
      ...(domainOf && { domainOf }),
      nullable,
      comment,
      default: isDefault ? value.slice(DEFAULT.length) : '',
      generated: isDefault ? '' : (value ?? ''),
      primaryKey: keys('primary').some(holds),
      unique: keys('unique').some((key) => holds(key) && key.columns.length === 1),
      references: keys('foreign').findLast(holds)?.target ?? null,
    }
  })

  const indexes = parts('idx', 'conidx').map(({ kind, name, definition, facts }) => ({
    name,
    definition,
    ofConstraint: kind === 'conidx',
    ...(facts as Pick<CatalogIndex, 'method' | 'unique' | 'valid' | 'columns' | 'condition'>),
  }))
  const isTable = parts('rel').some(({ name: kind }) => kind === 'r' || kind === 'p')
  return { isTable, columns, constraints, indexes: indexes.sort(byName) }
}

interface ColumnFacts {
  readonly type: string
  readonly domainOf: string | null
  readonly nullable: boolean
  readonly value: string | null // DEFAULT … or GENERATED …
}

const DEFAULT = 'DEFAULT '

const CONSTRAINT_TYPES: Readonly<Record<string, CatalogConstraint['type']>> = {
  p: 'primary',
  f: 'foreign',
  u: 'unique',
  c: 'check',
  x: 'exclude',
}

function byName(one: { name: string }, other: { name: string }): number {
  return one.name.localeCompare(other.name)
}
