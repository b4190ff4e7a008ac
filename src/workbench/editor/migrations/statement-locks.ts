// Which tables does a statement lock, how strongly, and what does it do while it holds the lock?

import { strongerLock, type LockMode } from './lock-mode'
import {
  emptiedByCascade,
  lockedByAction,
  lockedByDrop,
  lockedByNewPartition,
  relation,
} from './other-tables'
import type { AlterAction, AlterTable, CreateTable, DdlStatement } from './parse-ddl'
import { addColumnRewrite, typeChangeRewrites } from './rewrites-table'
import type { ScriptContext } from './script-context'
import type { RelationName } from './token-reader'

type Drop = Extract<DdlStatement, { kind: 'drop' }>

/** What takes the longer the larger the table is. Absent: the lock is only held for a moment. */
export type LongWork = 'scan' | 'index' | 'rewrite'

/**
 * A statement may yield several of these for one table, as when a foreign key refers to its own
 * table. Nothing here merges them.
 */
export interface TableLock {
  readonly table: RelationName
  readonly mode: LockMode
  readonly work?: LongWork | undefined
}

/**
 * Only reads the script's state, so it has to run before the statement goes to `script.pass`:
 * after that, a table just created would no longer be looked up in the schema. Without a default
 * branch, strict type checks demand a case here for a new kind of statement.
 */
export function statementLocks(statement: DdlStatement, script: ScriptContext): TableLock[] {
  switch (statement.kind) {
    case 'createIndex': {
      const mode = statement.concurrently ? 'SHARE UPDATE EXCLUSIVE' : 'SHARE'
      // With ONLY, the index of a partitioned table covers no partition, and the parent itself
      // stores no rows to read. This is known for tables of the schema alone; for one that the
      // script created, the work stays 'index'.
      const isEmpty = statement.only && script.existing(statement.table)?.isPartitioned
      return [{ table: statement.table, mode, work: isEmpty ? undefined : 'index' }]
    }
    case 'dropIndex': {
      const mode = statement.concurrently ? 'SHARE UPDATE EXCLUSIVE' : 'ACCESS EXCLUSIVE'
      return statement.names.flatMap((name) => {
        // The lock falls on the table behind the index, which the statement does not name. An
        // index that the schema does not know yields no lock.
        const table = script.known.ofIndex(name.name)
        return table ? [{ table: relation(table), mode }] : []
      })
    }
    case 'createTable':
      return createTableLocks(statement, script)
    case 'alterTable':
      return alterTableLocks(statement, script)
    case 'drop':
      return dropLocks(statement, script)
    case 'truncate': {
      const { tables, cascade } = statement
      // With CASCADE, tables that were not named are emptied and locked as well. No work is given,
      // since TRUNCATE does not go through the rows.
      const others = cascade ? emptiedByCascade(tables, script) : []
      return [...tables, ...others].map((table) => ({ table, mode: 'ACCESS EXCLUSIVE' }))
    }
    case 'vacuumFull':
    case 'cluster':
      return statement.tables.map((table) => ({
        table,
        mode: 'ACCESS EXCLUSIVE',
        work: 'rewrite',
      }))
    case 'typeChange': {
      const { type, does } = statement
      // Whatever is not a drop counts as a check of stored values, which reads each table that has
      // a column of the type.
      const lock = does === 'drop' ? droppedType : checkedType
      return script.known.withType(type.name).map((table) => ({ table: relation(table), ...lock }))
    }
    case 'other': {
      const { locks, index, work, concurrently } = statement
      const indexed = index && script.known.ofIndex(index.name)
      const mode = concurrently ? 'SHARE UPDATE EXCLUSIVE' : 'SHARE'
      const ofIndex = indexed ? [{ table: relation(indexed), mode } as const] : []
      // The work applies to every lock of the statement, while `mode` only concerns the table
      // found through the index. The others bring their own.
      return [...locks, ...ofIndex].map((lock) => ({ ...lock, work }))
    }
    case 'createView':
    case 'transaction':
    case 'lockTimeout':
      return []
  }
}

const droppedType = { mode: 'ACCESS EXCLUSIVE' } as const
const checkedType = { mode: 'SHARE', work: 'scan' } as const

/**
 * A schema stands for the tables known in it. For a database nothing is listed.
 */
function dropLocks({ what, names }: Drop, script: ScriptContext): TableLock[] {
  if (what === 'database') return []
  const dropped =
    what === 'schema'
      ? names.flatMap(({ name }) => script.known.inSchema(name).map(relation))
      : names
  return [
    ...dropped.map((table) => ({ table, mode: 'ACCESS EXCLUSIVE' as const })),
    ...dropped.flatMap((table) => {
      // The locks on further tables come from what the schema knows, so a table that is unknown or
      // new in this script only adds its own.
      const existing = script.existing(table)
      return existing ? lockedByDrop(existing, script) : []
    }),
  ]
}

function createTableLocks(
  { columns, constraints, partitionOf, inherits }: CreateTable,
  script: ScriptContext,
) {
  const locks: TableLock[] = []
  // The parent is locked even if the schema does not know it. Only the locks on further tables
  // need its entry. The new table itself is not listed, as nobody else can use it yet.
  if (partitionOf) {
    const existing = script.existing(partitionOf)
    locks.push({ table: partitionOf, mode: 'ACCESS EXCLUSIVE' })
    if (existing) locks.push(...lockedByNewPartition(existing))
  }
  for (const table of inherits) locks.push({ table, mode: 'SHARE UPDATE EXCLUSIVE' })
  for (const { references } of [...columns, ...constraints]) {
    if (references) locks.push({ table: references, mode: 'SHARE ROW EXCLUSIVE' })
  }
  return locks
}

/**
 * All actions of one ALTER TABLE share a single lock, so the strongest mode is paired with the
 * longest work, even if they stem from different actions. VALIDATE CONSTRAINT with DROP COLUMN
 * gives ACCESS EXCLUSIVE from the drop and 'scan' from the validation: the whole scan blocks
 * everybody.
 */
function alterTableLocks({ table, actions }: AlterTable, script: ScriptContext): TableLock[] {
  // The weakest mode, so that any action can raise it.
  let mode: LockMode = 'ACCESS SHARE'
  let work: LongWork | undefined
  const others: TableLock[] = []
  const existing = script.existing(table)
  for (const action of actions) {
    if (existing) others.push(...lockedByAction(existing, action))
    mode = strongerLock(mode, actionLock(action))
    work = longerWork(work, actionWork(action, table, script))
    const referenced = referencedTable(action)
    if (referenced) others.push({ table: referenced, mode: 'SHARE ROW EXCLUSIVE' })
    if (action.kind === 'attachPartition') {
      others.push({ table: action.partition, mode: 'ACCESS EXCLUSIVE', work: 'scan' })
    }
    if (action.kind === 'detachPartition') {
      others.push({
        table: action.partition,
        mode: action.concurrently ? mode : 'ACCESS EXCLUSIVE',
      })
    }
  }
  return [{ table, mode, work }, ...others]
}

/**
 * An action without a case of its own gets the strongest lock, so one that is forgotten here is
 * overrated rather than missed.
 */
function actionLock(action: AlterAction): LockMode {
  switch (action.kind) {
    case 'addConstraint':
      return action.constraint.kind === 'foreign key' ? 'SHARE ROW EXCLUSIVE' : 'ACCESS EXCLUSIVE'
    case 'validate':
    case 'attachPartition':
      return 'SHARE UPDATE EXCLUSIVE'
    case 'detachPartition':
      return action.concurrently ? 'SHARE UPDATE EXCLUSIVE' : 'ACCESS EXCLUSIVE'
    case 'other':
      return action.lock
    default:
      return 'ACCESS EXCLUSIVE'
  }
}

function actionWork(
  action: AlterAction,
  table: RelationName,
  script: ScriptContext,
): LongWork | undefined {
  switch (action.kind) {
    case 'addColumn': {
      const { column } = action
      // The longest work is looked for first: `id serial primary key` is a 'rewrite', though it
      // builds an index too, and `email text unique` is an 'index'.
      if (addColumnRewrite(column, script.known)) return 'rewrite'
      if (column.primaryKey || column.unique) return 'index'
      // Without a default the new column is NULL in every row, and NULL satisfies a foreign key,
      // so there is nothing to look up.
      return column.check || (column.references && column.defaultValue) ? 'scan' : undefined
    }
    case 'changeType': {
      const oldType = script.existing(table)?.columns.get(action.column)?.dataType
      // An old type that is not known counts as a rewrite.
      return typeChangeRewrites(action, oldType) ? 'rewrite' : undefined
    }
    case 'addConstraint': {
      const { kind, notValid, usingIndex } = action.constraint
      // NOT VALID leaves the rows to a later VALIDATE, and USING INDEX takes over an index that is
      // already built.
      if (notValid || usingIndex) return undefined
      return kind === 'unique' || kind === 'primary key' || kind === 'exclude' ? 'index' : 'scan'
    }
    case 'setNotNull':
      // Filled also means proven by the script: once a CHECK for NOT NULL was validated earlier,
      // SET NOT NULL needs no scan.
      return script.isFilled(table, action.column) ? undefined : 'scan'
    case 'validate':
      return 'scan'
    case 'other':
      return action.rewrites ? 'rewrite' : undefined
    default:
      return undefined
  }
}

function referencedTable(action: AlterAction): RelationName | undefined {
  if (action.kind === 'addColumn') return action.column.references
  return action.kind === 'addConstraint' ? action.constraint.references : undefined
}

/**
 * The position in `order` is the rank, with undefined as the lowest at 0. For 'index' and 'scan',
 * 2 >= 1 keeps 'index'. A new kind of LongWork needs its place here, or indexOf gives -1 and it
 * loses to everything else.
 */
function longerWork(one: LongWork | undefined, other: LongWork | undefined): LongWork | undefined {
  const order = [undefined, 'scan', 'index', 'rewrite']
  return order.indexOf(one) >= order.indexOf(other) ? one : other
}
