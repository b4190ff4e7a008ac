// What earlier statements of a script change for the next one: a table that the script itself has just
// created may be locked and rewritten, since nobody else uses it yet.

import type { KnownTable, KnownTables } from './known-tables'
import type { AlterTable, DdlStatement, TableConstraint } from './parse-ddl'
import type { RelationName } from './token-reader'

type Statements = readonly (DdlStatement | undefined)[]
type IndexedColumns = readonly (string | null)[]

export class ScriptContext {
  inTransaction = false
  lockTimeoutIsSet: boolean
  private timeoutEndsWithTransaction = false
  private readonly newTables = new Set<string>()
  private readonly newPartitioned = new Set<string>()
  private readonly newIndexes = new Set<string>()
  private readonly filledColumns = new Set<string>() // proven to hold no NULL
  private readonly retypedColumns = new Set<string>()
  private hasReplaced = false // a table may have the name of another one now
  /** Constraints that were added NOT VALID, and whether in the transaction that is open now. */
  private readonly unchecked = new Map<string, { constraint: TableConstraint; isOpen: boolean }>()
  private indexes: Map<string, IndexedColumns[]> | undefined
  private names: Set<string> | undefined

  constructor(
    readonly known: KnownTables,
    private readonly statements: Statements,
    private readonly timeoutByDefault: boolean,
  ) {
    this.lockTimeoutIsSet = timeoutByDefault
  }

  isNew(table: RelationName): boolean {
    return this.newTables.has(this.keyOf(table))
  }

  isPartitioned(table: RelationName): boolean {
    return this.existing(table)?.isPartitioned ?? this.newPartitioned.has(this.keyOf(table))
  }

  isNewIndex({ name }: RelationName): boolean {
    return this.newIndexes.has(name)
  }

  /**
   * Returns the table as the schema knows it, or undefined when the script has created another one of this
   * name.
   */
  existing(table: RelationName): KnownTable | undefined {
    return this.isNew(table) ? undefined : this.known.find(table)
  }

  /** The type of a column at this place of the script. Undefined when it isn't known for certain. */
  typeOf(table: RelationName, column: string): string | undefined {
    if (this.hasReplaced || this.retypedColumns.has(`${this.keyOf(table)}.${column}`))
      return undefined
    // The search path may lead to any of several tables.
    if (table.schema === undefined && this.known.schemasOf(table.name).length > 1) return undefined
    return this.existing(table)?.columns.get(column)?.dataType
  }

  isFilled(table: RelationName, column: string): boolean {
    return (
      this.existing(table)?.columns.get(column)?.isNullable === false ||
      this.filledColumns.has(`${this.keyOf(table)}.${column}`)
    )
  }

  /**
   * Returns the constraint if the open transaction has added it, and so still holds the strong lock of its
   * ADD.
   */
  addedInSameTransaction(table: RelationName, name: string): TableConstraint | undefined {
    const added = this.unchecked.get(`${this.keyOf(table)}.${name}`)
    return added?.isOpen ? added.constraint : undefined
  }

  /**
   * Whether some index finds rows by these columns, including one that the script creates later. Undefined
   * when it is not known which indexes there are.
   */
  hasIndexOn(table: RelationName, columns: readonly string[]): boolean | undefined {
    const existing = this.existing(table)
    if (existing ? existing.columns.size === 0 : !this.isNew(table)) return undefined
    this.indexes ??= this.readIndexes()
    const whole = (existing?.indexes ?? []).filter(({ partial }) => !partial)
    const lists = whole.map((index) => index.columns)
    return [...lists, ...(this.indexes.get(this.keyOf(table)) ?? [])].some((list) => {
      const leading = list.slice(0, columns.length)
      return leading.length === columns.length && columns.every((name) => leading.includes(name))
    })
  }

  /** Whether the script gives this name to another table or view, as when two are swapped. */
  isNamedAgain({ name }: RelationName): boolean {
    this.names ??= new Set(this.statements.flatMap(givenNames))
    return this.names.has(name)
  }

  /** Notes what a statement changes for those after it. Call this once the statement was judged. */
  pass(statement: DdlStatement): void {
    switch (statement.kind) {
      case 'transaction':
        this.inTransaction = statement.open
        for (const added of this.unchecked.values()) added.isOpen = false
        if (this.timeoutEndsWithTransaction) this.lockTimeoutIsSet = this.timeoutByDefault
        this.timeoutEndsWithTransaction = false
        break
      case 'lockTimeout':
        this.lockTimeoutIsSet = statement.isSet || (statement.isReset && this.timeoutByDefault)
        this.timeoutEndsWithTransaction = statement.isLocal
        break
      case 'createTable':
        if (statement.ifNotExists && this.known.find(statement.table)) break
        this.newTables.add(this.keyOf(statement.table))
        if (statement.isPartitioned) this.newPartitioned.add(this.keyOf(statement.table))
        break
      case 'createIndex':
        if (statement.name !== undefined) this.newIndexes.add(statement.name)
        break
      case 'alterTable':
        this.passAlterTable(statement)
        break
      case 'drop':
        if (!statement.what.endsWith('view')) this.hasReplaced = true
        break
      case 'createView':
      case 'typeChange':
      case 'dropIndex':
      case 'truncate':
      case 'vacuumFull':
      case 'cluster':
      case 'other':
    }
  }

  private passAlterTable({ table, actions }: AlterTable): void {
    const key = this.keyOf(table)
    for (const action of actions) {
      if (action.kind === 'rename' || action.kind === 'renameColumn') this.hasReplaced = true
      if (action.kind === 'other' && action.movesTable) this.hasReplaced = true
      if (action.kind === 'changeType') this.retypedColumns.add(`${key}.${action.column}`)
      if (action.kind === 'addColumn') this.retypedColumns.add(`${key}.${action.column.name}`)
      if (action.kind === 'rename') {
        const renamed = this.keyOf({ ...table, name: action.to })
        if (this.newTables.delete(key)) this.newTables.add(renamed)
        else this.newTables.delete(renamed)
      } else if (action.kind === 'addConstraint') {
        const { constraint } = action
        if (constraint.notValid) {
          const isOpen = this.inTransaction
          this.unchecked.set(`${key}.${constraint.name}`, { constraint, isOpen })
        } else if (constraint.notNullColumn)
          this.filledColumns.add(`${key}.${constraint.notNullColumn}`)
      } else if (action.kind === 'validate') {
        const column = this.unchecked.get(`${key}.${action.name}`)?.constraint.notNullColumn
        if (column) this.filledColumns.add(`${key}.${column}`)
      }
    }
  }

  private readIndexes(): Map<string, IndexedColumns[]> {
    const indexes = new Map<string, IndexedColumns[]>()
    for (const statement of this.statements) {
      const lists = indexedColumns(statement)
      if (lists.length === 0 || !statement || !('table' in statement)) continue
      const key = this.keyOf(statement.table)
      indexes.set(key, [...(indexes.get(key) ?? []), ...lists])
    }
    return indexes
  }

  private keyOf(table: RelationName): string {
    const schema = table.schema ?? this.known.find(table)?.schema ?? 'public'
    return `${schema}.${table.name}`
  }
}

function indexedColumns(statement: DdlStatement | undefined): IndexedColumns[] {
  if (statement?.kind === 'createIndex') return statement.partial ? [] : [statement.columns]
  if (statement?.kind === 'createTable') {
    const constraints = statement.constraints.filter(isIndexed).map(({ columns }) => columns)
    const columns = statement.columns.filter(({ primaryKey, unique }) => primaryKey || unique)
    return [...constraints, ...columns.map(({ name }) => [name])]
  }
  if (statement?.kind !== 'alterTable') return []
  return statement.actions.flatMap((action) => {
    if (action.kind === 'addConstraint') {
      return isIndexed(action.constraint) ? [action.constraint.columns] : []
    }
    if (action.kind !== 'addColumn') return []
    const { name, primaryKey, unique } = action.column
    return primaryKey || unique ? [[name]] : []
  })
}

const isIndexed = ({ kind }: TableConstraint) => kind === 'primary key' || kind === 'unique'

function givenNames(statement: DdlStatement | undefined): string[] {
  if (statement?.kind === 'createTable') return [statement.table.name]
  if (statement?.kind === 'createView') return [statement.view.name]
  if (statement?.kind !== 'alterTable') return []
  return statement.actions.flatMap((action) => (action.kind === 'rename' ? [action.to] : []))
}
