// Which tables does a statement reach besides those that it names? A foreign key ties two tables together,
// and a partition is tied to its table and to the default partition beside it.

import { plainIdent } from '../../../shared/sql/postgres-names'
import { nameKey, type KnownTable, type TableName } from './known-tables'
import type { LockMode } from './lock-mode'
import type { AlterAction, DdlStatement } from './parse-ddl'
import type { ScriptContext } from './script-context'
import type { TableLock } from './statement-locks'
import type { RelationName } from './token-reader'

/** The tables that an ALTER TABLE locks because of one of its actions. */
export function lockedByAction(table: KnownTable, action: AlterAction): TableLock[] {
  switch (action.kind) {
    case 'dropColumn':
      return otherEnds(table, ({ own }) => own.includes(action.column))
    case 'changeType': // its keys are made and checked anew
      return otherEnds(table, ({ own }) => own.includes(action.column), 'scan')
    case 'dropConstraint': {
      const key = table.foreignKeys.find(({ constraint }) => constraint === action.name)
      const index = table.indexes.find(({ name }) => name === action.name)
      const columns = String([...(key?.columns ?? index?.columns ?? [])].sort())
      return otherEnds(
        table,
        ({ own, isTarget }) =>
          isTarget === (key === undefined) && own.length > 0 && String([...own].sort()) === columns,
      )
    }
    case 'attachPartition':
      return lockedByNewPartition(table)
    case 'detachPartition':
      if (action.concurrently) return []
      return [
        ...defaultBeside(table, action.partition),
        ...table.foreignKeys.map(({ to }) => lock(to, 'SHARE ROW EXCLUSIVE')),
        ...table.referencedBy.map(({ from }) => lock(from, 'ACCESS EXCLUSIVE')),
      ]
    default:
      return []
  }
}

/**
 * Returns what a new partition locks: the default partition, whose rows are checked, and the tables that
 * foreign keys connect with the partitioned table.
 */
export function lockedByNewPartition(table: KnownTable): TableLock[] {
  const { defaultPartition, foreignKeys, referencedBy } = table
  return [
    ...(defaultPartition
      ? [{ ...lock(defaultPartition, 'ACCESS EXCLUSIVE'), work: 'scan' as const }]
      : []),
    ...foreignKeys.map(({ to }) => lock(to, 'SHARE ROW EXCLUSIVE')),
    ...referencedBy.map(({ from }) => lock(from, 'SHARE ROW EXCLUSIVE')),
  ]
}

export function lockedByDrop(table: KnownTable, script: ScriptContext): TableLock[] {
  const parent = table.partitionOf && script.known.find(table.partitionOf)
  return [
    ...(parent ? [lock(parent, 'ACCESS EXCLUSIVE'), ...defaultBeside(parent, table)] : []),
    ...otherEnds(table, () => true),
  ]
}

/** What TRUNCATE … CASCADE empties as well: all that refers to the tables, and what refers to that. */
export function emptiedByCascade(
  tables: readonly RelationName[],
  script: ScriptContext,
): RelationName[] {
  const reached = tables.flatMap((table) => script.existing(table) ?? [])
  const seen = new Set(reached.map(nameKey))
  for (const table of reached) {
    for (const { from } of table.referencedBy) {
      const known = seen.has(nameKey(from)) ? undefined : script.known.find(from)
      if (!known) continue
      seen.add(nameKey(from))
      reached.push(known)
    }
  }
  const named = new Set(tables.flatMap((table) => script.existing(table) ?? []).map(nameKey))
  return reached.filter((table) => !named.has(nameKey(table))).map(relation)
}

/** Whether tables of any schema may be tied to those that the statement names. */
export function reachesAllSchemas(statement: DdlStatement | undefined): boolean {
  switch (statement?.kind) {
    case 'truncate':
    case 'drop':
      return statement.cascade
    case 'typeChange':
      return true
    case 'alterTable':
      return statement.actions.some(({ kind }) => kind === 'changeType')
    default:
      return false
  }
}

function otherEnds(
  table: KnownTable,
  isMeant: (key: { own: readonly string[]; isTarget: boolean }) => boolean,
  work?: TableLock['work'],
): TableLock[] {
  const ends = [
    ...table.foreignKeys.map((key) => ({ own: key.columns, isTarget: false, other: key.to })),
    ...table.referencedBy.map((key) => ({ own: key.toColumns, isTarget: true, other: key.from })),
  ]
  return ends
    .filter((end) => isMeant(end) && nameKey(end.other) !== nameKey(table))
    .map(({ other }) => ({ ...lock(other, 'ACCESS EXCLUSIVE'), work }))
}

function defaultBeside(parent: KnownTable, partition: Pick<RelationName, 'name'>): TableLock[] {
  const { defaultPartition } = parent
  if (!defaultPartition || defaultPartition.name === partition.name) return []
  return [lock(defaultPartition, 'ACCESS EXCLUSIVE')]
}

function lock(table: TableName, mode: LockMode): TableLock {
  return { table: relation(table), mode }
}

export function relation({ schema, name }: TableName): RelationName {
  const text = schema === 'public' ? plainIdent(name) : `${plainIdent(schema)}.${plainIdent(name)}`
  return { schema, name, text }
}
