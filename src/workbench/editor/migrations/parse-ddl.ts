// What does a statement do to the structure of a PostgreSQL database? Read just far enough to tell which
// tables it locks, and for how long. Places are counted from the start of the statement.

import { tokenize } from '../../../shared/sql/tokenize'
import type { LockMode } from './lock-mode'
import { TokenReader, type RelationName } from './token-reader'

/**
 * Each member carries its own `kind`, which is what a reader of the union should branch on.
 * Statements without a shape of their own end up as `other`, reduced to the locks they take.
 */
export type DdlStatement =
  | CreateIndex
  | DropIndex
  | CreateTable
  | AlterTable
  | {
      readonly kind: 'drop'
      readonly what: Dropped
      readonly names: readonly RelationName[]
      readonly cascade: boolean
    }
  | {
      readonly kind: 'truncate'
      readonly tables: readonly RelationName[]
      readonly cascade: boolean
    }
  | { readonly kind: 'vacuumFull' | 'cluster'; readonly tables: readonly RelationName[] }
  | { readonly kind: 'transaction'; readonly open: boolean }
  | { readonly kind: 'createView'; readonly view: RelationName }
  | TypeChange
  | LockTimeout
  | OtherStatement

/** A change of a type or a domain. It affects every table that has a column of that type. */
export interface TypeChange {
  /**
   * The domain itself holds no rows, so what counts is `does`: a check or NOT NULL has to be
   * proved in every table that uses it, while a drop takes the columns along.
   */
  readonly kind: 'typeChange'
  readonly type: RelationName
  readonly does: 'check' | 'not null' | 'drop'
}

export interface LockTimeout {
  readonly kind: 'lockTimeout'
  /**
   * False for zero and for DEFAULT as well, since a lock_timeout of zero means waiting without
   * limit.
   */
  readonly isSet: boolean
  readonly isReset: boolean // to what the server or the role sets
  readonly isLocal: boolean // until the transaction ends
}

export type Dropped = 'table' | 'view' | 'materialized view' | 'schema' | 'database'

export interface CreateIndex {
  readonly kind: 'createIndex'
  readonly unique: boolean
  readonly concurrently: boolean
  readonly only: boolean
  /**
   * Undefined when ON follows at once, as in `CREATE INDEX ON t (a)`; the server then picks a
   * name.
   */
  readonly name?: string | undefined
  readonly table: RelationName
  readonly columns: readonly (string | null)[] // null for an expression
  readonly partial: boolean
  readonly afterIndex: number // where CONCURRENTLY belongs
}

export interface DropIndex {
  readonly kind: 'dropIndex'
  readonly concurrently: boolean
  readonly cascade: boolean
  readonly names: readonly RelationName[]
  /**
   * The end of the word INDEX, counted as in CreateIndex: 10 for `DROP INDEX i`.
   */
  readonly afterIndex: number
}

export interface CreateTable {
  readonly kind: 'createTable'
  readonly table: RelationName
  /**
   * False for a temporary table, whatever the statement says.
   */
  readonly ifNotExists: boolean
  readonly columns: readonly ColumnDefinition[]
  readonly constraints: readonly TableConstraint[]
  readonly partitionOf?: RelationName | undefined
  readonly isPartitioned: boolean
  readonly inherits: readonly RelationName[]
}

export interface AlterTable {
  readonly kind: 'alterTable'
  readonly relation: 'table' | 'view' | 'materialized view'
  readonly ifExists: boolean
  readonly table: RelationName
  readonly actions: readonly AlterAction[]
}

/** Only its locks count. */
export interface OtherStatement {
  readonly kind: 'other'
  /**
   * Empty when the statement is of interest only for its index or for being refused in a
   * transaction.
   */
  readonly locks: readonly { readonly table: RelationName; readonly mode: LockMode }[]
  readonly index?: RelationName | undefined // locks the table that it belongs to, like those above
  readonly work?: 'index' | 'rewrite' | 'scan'
  readonly concurrently?: boolean
  readonly refusedInTransaction?: string // its name, such as VACUUM
}

/**
 * `start` is inclusive and `end` exclusive, so both can go straight into `slice` on the
 * statement's text.
 */
export interface Place {
  readonly start: number
  readonly end: number
}

/**
 * The place covers one action, not the whole statement: an ALTER TABLE with two actions separated
 * by a comma yields two of these, each with its own range.
 */
export type AlterAction = Place &
  (
    | { readonly kind: 'addColumn'; readonly column: ColumnDefinition }
    | { readonly kind: 'dropColumn' | 'setNotNull'; readonly column: string }
    | {
        readonly kind: 'changeType'
        readonly column: string
        readonly type: string
        /**
         * The source text of the expression, from behind the word USING to the end of the action.
         */
        readonly using?: string | undefined
      }
    | { readonly kind: 'addConstraint'; readonly constraint: TableConstraint }
    | { readonly kind: 'dropConstraint' | 'validate'; readonly name: string }
    | { readonly kind: 'renameColumn'; readonly column: string }
    | { readonly kind: 'rename'; readonly to: string }
    | { readonly kind: 'attachPartition'; readonly partition: RelationName }
    | {
        readonly kind: 'detachPartition'
        readonly partition: RelationName
        readonly concurrently: boolean
      }
    | {
        readonly kind: 'other'
        readonly lock: LockMode
        /**
         * The clause that makes the server write the table anew, such as SET LOGGED; absent for
         * other actions.
         */
        readonly rewrites?: string
        readonly movesTable?: boolean // to another schema
      }
  )

export interface ColumnDefinition extends Place {
  readonly name: string
  readonly type: string
  readonly notNull: boolean
  /**
   * The expression as written, without the word DEFAULT.
   */
  readonly defaultValue?: string | undefined
  readonly generated?: 'identity' | 'stored' | 'virtual' | undefined
  readonly primaryKey: boolean
  readonly unique: boolean
  readonly check: boolean
  readonly references?: RelationName | undefined
}

export interface TableConstraint extends Place {
  readonly kind: 'check' | 'foreign key' | 'unique' | 'primary key' | 'exclude' | 'not null'
  readonly name?: string | undefined
  readonly nameText?: string | undefined // as written
  /**
   * Filled for foreign, unique and primary keys that list their columns. It stays empty for CHECK,
   * NOT NULL and EXCLUDE, and when an existing index is named instead.
   */
  readonly columns: readonly string[]
  readonly columnsText: string // as written, with its parentheses
  /**
   * Also set by a table constraint that is itself NOT NULL, so one field answers which column is
   * proved to hold no nulls.
   */
  readonly notNullColumn?: string | undefined // CHECK (column IS NOT NULL)
  readonly references?: RelationName | undefined
  /**
   * NOT ENFORCED counts too, because in neither case are the existing rows checked.
   */
  readonly notValid: boolean
  readonly usingIndex: boolean
  /**
   * False as well when NULLS NOT DISTINCT stands before the columns, although nothing may follow
   * them.
   */
  readonly plain: boolean // nothing follows its columns
}

/**
 * The words worth tokenizing the whole statement for. Each of them needs a case in the second
 * switch of parseDdl, where LOCK is the one left to `default`.
 */
const READ = /^(?:create|alter|drop|truncate|vacuum|analyze|cluster|reindex|refresh|comment|lock)$/
/**
 * Group 1 is the table's name with its schema, if it has one: `DELETE FROM ONLY app."Order items"`
 * gives `app."Order items"`. Only white space may stand between the words, so a comment there
 * means no match and thus no result.
 */
const QUICK = new RegExp(
  '^(?:insert[ \\t\\r\\n]+into|update|delete[ \\t\\r\\n]+from|merge[ \\t\\r\\n]+into)[ \\t\\r\\n]+(?:only[ \\t\\r\\n]+)?' +
    '((?:"(?:[^"]|"")+"|[\\w$\\u0080-\\uffff]+)' +
    '(?:[ \\t\\r\\n]*\\.[ \\t\\r\\n]*(?:"(?:[^"]|"")+"|[\\w$\\u0080-\\uffff]+))?)',
  'i',
)

/**
 * Reads a statement, which must begin with a word. Returns undefined if it neither locks a table nor matters
 * to statements that do.
 */
export function parseDdl(code: string): DdlStatement | undefined {
  // A leading space, comment or parenthesis gives no first word, so callers must have trimmed the
  // code down to its first word.
  const first = /^[a-z]+/i.exec(code)?.[0].toLowerCase()
  if (first === undefined) return undefined
  switch (first) {
    case 'begin':
      return { kind: 'transaction', open: true }
    case 'start':
      return /^start\s+transaction\b/i.test(code) ? { kind: 'transaction', open: true } : undefined
    case 'commit':
    case 'end':
    case 'abort':
      // AND CHAIN ends one transaction and begins the next at once, so a transaction is still open
      // afterwards. AND NO CHAIN does not match.
      return { kind: 'transaction', open: /\band\s+chain\b/i.test(code) }
    case 'rollback':
      // ROLLBACK TO goes back to a savepoint within the transaction and leaves it open, so it must
      // not be reported as an end.
      if (/^rollback\s+(?:(?:work|transaction)\s+)?to\b/i.test(code)) return undefined
      return { kind: 'transaction', open: /\band\s+chain\b/i.test(code) }
    case 'set':
    case 'reset':
    case 'select':
      return lockTimeout(code)
    case 'insert':
    case 'update':
    case 'delete':
    case 'merge':
      return dataChange(code)
  }
  // Tested before tokenizing, so that statements of no interest, such as WITH or GRANT, cost one
  // regular expression.
  if (!READ.test(first)) return undefined
  const tokens = tokenize(code)
  if (!tokens) return undefined
  const reader = new TokenReader(code, tokens)
  // Passes over the first word, already known from `first`; the functions below all start at the
  // second.
  reader.skip()
  switch (first) {
    case 'create':
      return create(reader)
    case 'alter':
      return alter(reader)
    case 'drop':
      return drop(reader)
    case 'truncate':
      reader.take('table')
      // CASCADE is searched for rather than taken next, because RESTART IDENTITY may stand between
      // it and the tables.
      return { kind: 'truncate', tables: reader.relations(), cascade: reader.has('cascade') }
    case 'vacuum':
      return vacuum(reader)
    case 'analyze':
      reader.group()
      reader.take('verbose')
      return locking('SHARE UPDATE EXCLUSIVE', tablesWithColumns(reader))
    case 'cluster': {
      reader.group()
      reader.take('verbose')
      // In `CLUSTER i ON t` the first name is the index and the table follows ON; in `CLUSTER t`
      // the first name is the table. So the name is kept until ON has been looked for.
      const named = reader.relation()
      return { kind: 'cluster', tables: one(reader.take('on') ? reader.relation() : named) }
    }
    case 'reindex':
      return reindex(reader)
    case 'refresh': {
      reader.take('materialized', 'view')
      const concurrently = reader.take('concurrently')
      // CONCURRENTLY lets others go on reading the view, though not writing to it; without it,
      // reading has to wait as well.
      const mode = concurrently ? 'EXCLUSIVE' : 'ACCESS EXCLUSIVE'
      // With CONCURRENTLY, the server compares the new rows with the old ones instead of replacing all.
      const work = concurrently ? 'scan' : 'rewrite'
      return { ...locking(mode, one(reader.relation())), work }
    }
    case 'comment':
      if (reader.take('on', 'table')) {
        return locking('SHARE UPDATE EXCLUSIVE', one(reader.relation()))
      }
      return reader.take('on', 'column') ? commentOnColumn(reader) : undefined
    default:
      return lockTable(reader)
  }
}

function lockTimeout(code: string): LockTimeout | undefined {
  // Group 1 is LOCAL and group 2 the value, without its quote: `SET LOCAL lock_timeout = '2s'`
  // gives `local` and `2s`. The empty group in the second pattern keeps the value at number 2 for
  // set_config too.
  const set =
    /^set\s+(?:(?:session|(local))\s+)?lock_timeout\s*(?:=|\bto\b)\s*(?:'\s*)?(\w+)/i.exec(code) ??
    /^select\s+(?:pg_catalog\s*\.\s*)?set_config\s*\(\s*'lock_timeout'\s*,()\s*'\s*(\w+)/i.exec(
      code,
    )
  const isReset = /^reset\s+(?:lock_timeout|all)\b/i.test(code)
  if (!set)
    return isReset ? { kind: 'lockTimeout', isSet: false, isReset, isLocal: false } : undefined
  const value = set[2]!.toLowerCase()
  const isDefault = value === 'default'
  // `0`, `'0'` and `0ms` all switch the limit off, hence the test for zeros with an optional unit.
  // `2s` and `500` pass as set.
  const isSet = !isDefault && !/^0+[a-z]*$/.test(value)
  return { kind: 'lockTimeout', isSet, isReset: isDefault, isLocal: Boolean(set[1]) }
}

// Read from its first words alone: there may be thousands, with long values.
function dataChange(code: string): DdlStatement | undefined {
  const written = QUICK.exec(code)?.[1]
  // Tokenizes the captured name alone, never the values behind it, which keeps the cost
  // independent of the statement's length.
  const tokens = written === undefined ? null : tokenize(written)
  return tokens
    ? locking('ROW EXCLUSIVE', one(new TokenReader(written!, tokens).relation()))
    : undefined
}

function create(reader: TokenReader): DdlStatement | undefined {
  // Optional words are taken in the order in which the grammar allows them. `take` moves on only
  // when its words come next, so a missing one leaves the reader in place for the next attempt.
  reader.take('or', 'replace')
  reader.take('recursive')
  const unique = reader.take('unique')
  if (reader.take('index')) return createIndex(reader, unique)
  // These may precede TABLE and change nothing about its locks. They go before TEMPORARY because
  // of forms such as `CREATE LOCAL TEMP TABLE`.
  for (const word of ['global', 'local', 'unlogged', 'foreign']) reader.take(word)
  const temporary = reader.take('temporary') || reader.take('temp')
  if (reader.take('table')) return createTable(reader, temporary)
  if (reader.take('view') || reader.take('materialized', 'view')) {
    reader.take('if', 'not', 'exists')
    const view = reader.relation()
    return view && { kind: 'createView', view }
  }
  if (reader.take('constraint', 'trigger') || reader.take('trigger')) {
    return onTable(reader, 'SHARE ROW EXCLUSIVE')
  }
  if (reader.take('policy')) return onTable(reader, 'ACCESS EXCLUSIVE')
  // A rule names its event after ON and its table after TO, as in `CREATE RULE r AS ON INSERT TO
  // other`; stopping at ON would read INSERT as the table.
  if (reader.take('rule')) return onTable(reader, 'ACCESS EXCLUSIVE', 'to')
  // Here ON introduces the columns, and the table comes after FROM.
  if (reader.take('statistics')) return onTable(reader, 'SHARE UPDATE EXCLUSIVE', 'from')
  // These lock no table that could be named, but they fail inside a transaction block, which
  // matters to the statements around them.
  if (reader.sees('database') || reader.sees('tablespace')) {
    return refusedInTransaction(`CREATE ${reader.next!.lower.toUpperCase()}`)
  }
  return undefined
}

function createIndex(reader: TokenReader, unique: boolean): DdlStatement | undefined {
  // Must be read before anything else is taken, while the last word is still INDEX. For `CREATE
  // INDEX ON t (a)` it is 12, for `CREATE UNIQUE INDEX ON t (a)` 19.
  const afterIndex = reader.lastEnd
  const concurrently = reader.take('concurrently')
  reader.take('if', 'not', 'exists')
  // Without this look ahead, the word ON of an unnamed index could be read as its name.
  const name = reader.sees('on') ? undefined : reader.name()
  if (!reader.take('on')) return undefined
  const only = reader.take('only')
  const table = reader.relation()
  if (!table) return undefined
  // Passes over the access method, as in `USING gin`, to reach the parenthesis with the columns.
  if (reader.take('using')) reader.name()
  const columns = (reader.group()?.items() ?? []).map(indexedColumn)
  const partial = reader.has('where')
  const parts = { unique, concurrently, only, name, table, columns, partial, afterIndex }
  return { kind: 'createIndex', ...parts }
}

function indexedColumn(item: TokenReader): string | null {
  const name = item.name()
  // A parenthesis or a dot behind the name means a function: `lower(email)` and `app.f(x)` give
  // null. `email DESC` gives `email`, as the ordering behind it does not matter here.
  return name === undefined || item.sees('(') || item.sees('.') ? null : name
}

function createTable(reader: TokenReader, temporary: boolean): DdlStatement | undefined {
  const ifNotExists = reader.take('if', 'not', 'exists')
  const table = reader.relation()
  if (!table) return undefined
  if (temporary) return { ...emptyTable, table, ifNotExists: false } // nobody else ever sees it
  const partitionOf = reader.take('partition', 'of') ? reader.relation() : undefined
  // The parenthesis of a partition defines no columns of its own, since those come from the
  // parent, so it is left unread.
  const items = partitionOf ? [] : (reader.group()?.items() ?? [])
  const columns: ColumnDefinition[] = []
  const constraints: TableConstraint[] = []
  for (const item of items) {
    // LIKE copies columns from another table, which this text alone cannot list.
    if (item.sees('like')) continue
    // Constraints are tried first, as a column's name could otherwise be read from a word like
    // CHECK or PRIMARY. When it is no constraint, the same item goes on to columnDefinition.
    const constraint = tableConstraint(item)
    if (constraint) constraints.push(constraint)
    else {
      const column = columnDefinition(item)
      if (column) columns.push(column)
    }
  }
  const inherits = reader.take('inherits') ? (reader.group()?.relations() ?? []) : []
  const isPartitioned = reader.has('partition')
  const parts = { columns, constraints, partitionOf, isPartitioned, inherits }
  return { ...emptyTable, table, ifNotExists, ...parts }
}

/**
 * Supplies `kind` and the empty defaults for both results of createTable; what was really read is
 * spread over it.
 */
const emptyTable = {
  kind: 'createTable',
  columns: [],
  constraints: [],
  isPartitioned: false,
  inherits: [],
} as const

/**
 * The words that end a type or a default. Both can run over several words, so they are cut at the
 * next clause instead of being parsed: `a double precision NOT NULL` gives the type `double
 * precision`.
 */
const COLUMN_CLAUSES = new Set(
  [
    'constraint',
    'not',
    'null',
    'default',
    'check',
    'generated',
    'unique',
    'primary',
    'references',
  ].concat(['collate', 'storage', 'compression', 'deferrable', 'initially']),
)

function columnDefinition(reader: TokenReader): ColumnDefinition | undefined {
  const start = reader.offset
  const name = reader.name()
  // A name with nothing behind it is no definition, because a column needs at least a type or a
  // clause.
  if (name === undefined || !reader.next) return undefined
  const typeStart = reader.offset
  reader.skipTo(COLUMN_CLAUSES)
  // Cut from the source up to the last token passed, so it keeps the spelling and leaves out the
  // space before the next clause.
  const type = reader.sql.slice(typeStart, reader.lastEnd)
  const flags = { notNull: false, primaryKey: false, unique: false, check: false }
  let defaultValue: string | undefined
  let generated: ColumnDefinition['generated']
  let references: RelationName | undefined
  // Clauses may come in varying order, so each pass tries them all. Every pass has to move the
  // reader on by at least a token, or the loop would not end; its last branch sees to that for
  // unknown words.
  while (reader.next) {
    if (reader.take('not', 'null')) flags.notNull = true
    else if (reader.take('default')) {
      const start = reader.offset
      reader.skipTo(COLUMN_CLAUSES)
      defaultValue = reader.sql.slice(start, reader.lastEnd)
    } else if (reader.take('generated')) {
      // Skips ALWAYS AS or BY DEFAULT AS. The DEFAULT in `GENERATED BY DEFAULT AS IDENTITY` must
      // not reach the branch above, which would take it for a default value.
      while (reader.next && !reader.sees('(') && !reader.sees('identity')) reader.skip()
      if (reader.take('identity')) generated = 'identity'
      else {
        reader.group()
        // Anything but an explicit STORED counts as virtual.
        generated = reader.take('stored') ? 'stored' : 'virtual'
      }
    } else if (reader.take('primary', 'key')) flags.primaryKey = true
    else if (reader.take('unique')) flags.unique = true
    else if (reader.take('check')) flags.check = true
    else if (reader.take('references')) references = reader.relation()
    else if (reader.take('set') || !reader.group()) reader.skip() // SET NULL, SET DEFAULT
  }
  return { start, end: reader.end, name, type, ...flags, defaultValue, generated, references }
}

/**
 * Shared by CREATE TABLE, ALTER TABLE … ADD and ALTER DOMAIN … ADD. Undefined means that the text
 * is no constraint, which the first two take as a sign to read a column.
 */
function tableConstraint(reader: TokenReader): TableConstraint | undefined {
  const start = reader.offset
  let name: string | undefined
  let nameText: string | undefined
  if (reader.take('constraint')) {
    const nameStart = reader.offset
    name = reader.name()
    nameText = reader.sql.slice(nameStart, reader.lastEnd)
  }
  const kind = constraintKind(reader)
  if (!kind) return undefined
  // In this form an index name stands where the columns would be, so `columns` stays empty.
  const usingIndex = (kind === 'unique' || kind === 'primary key') && reader.take('using', 'index')
  const nullsAreEqual = reader.take('nulls', 'not', 'distinct')
  const columnsStart = reader.offset
  const columns: string[] = []
  let notNullColumn: string | undefined
  if (kind === 'not null') notNullColumn = reader.name()
  else if (!usingIndex && kind !== 'exclude') {
    const group = reader.group()
    if (kind === 'check') notNullColumn = group && checkedForNull(group)
    else for (const item of group?.items() ?? []) columns.push(item.name() ?? '')
  }
  const columnsText = reader.sql.slice(columnsStart, reader.lastEnd)
  // Has to be settled before REFERENCES and the rest are read. `UNIQUE (a)` is plain, `UNIQUE (a)
  // DEFERRABLE` is not.
  const plain = reader.next === undefined && !nullsAreEqual
  const references = reader.take('references') ? reader.relation() : undefined
  let notValid = false
  // Walks to the end, as NOT VALID may follow other clauses such as ON DELETE CASCADE. Once found,
  // it stays true.
  for (; reader.next; reader.skip()) {
    notValid ||= reader.sees('not', 'valid') || reader.sees('not', 'enforced')
  }
  return {
    start,
    end: reader.end,
    kind,
    name,
    nameText,
    columns,
    columnsText,
    notNullColumn,
    references,
    notValid,
    usingIndex,
    plain,
  }
}

function constraintKind(reader: TokenReader): TableConstraint['kind'] | undefined {
  if (reader.take('check')) return 'check'
  if (reader.take('foreign', 'key')) return 'foreign key'
  if (reader.take('unique')) return 'unique'
  if (reader.take('primary', 'key')) return 'primary key'
  if (reader.take('not', 'null')) return 'not null'
  return reader.take('exclude') ? 'exclude' : undefined
}

function checkedForNull(check: TokenReader): string | undefined {
  // Allows for one more pair of parentheses, as in `CHECK ((a IS NOT NULL))`.
  const inner = check.sees('(') ? (check.group() ?? check) : check
  const column = inner.name()
  // Nothing may be left over: `a IS NOT NULL AND b > 0` gives undefined, although it also rules
  // out nulls.
  return inner.take('is', 'not', 'null') && !inner.next ? column : undefined
}

function alter(reader: TokenReader): DdlStatement | undefined {
  if (reader.take('trigger')) return onTable(reader, 'ACCESS EXCLUSIVE')
  if (reader.take('policy')) return onTable(reader, 'ACCESS EXCLUSIVE')
  if (reader.sees('system')) return refusedInTransaction('ALTER SYSTEM')
  if (reader.take('domain')) return alterDomain(reader)
  const materialized = reader.take('materialized')
  reader.take('foreign')
  const isView = reader.take('view')
  // Other objects, such as a sequence or an index, end here without a result.
  if (!isView && !reader.take('table')) return undefined
  const relation = isView ? (materialized ? 'materialized view' : 'view') : 'table'
  const ifExists = reader.take('if', 'exists')
  reader.take('only')
  const table = reader.relation()
  if (!table) return undefined
  reader.take('*')
  // One reader per action, split at the commas: `ALTER TABLE t DROP a CASCADE, DROP COLUMN b`
  // becomes two `dropColumn` actions, for `a` and for `b`.
  const actions = reader.items().map(alterAction)
  return { kind: 'alterTable', relation, ifExists, table, actions }
}

function alterDomain(reader: TokenReader): DdlStatement | undefined {
  const type = reader.relation()
  if (!type) return undefined
  if (reader.take('set', 'not', 'null')) return { kind: 'typeChange', type, does: 'not null' }
  if (reader.take('validate')) return { kind: 'typeChange', type, does: 'check' }
  const constraint = reader.take('add') ? tableConstraint(reader) : undefined
  // A constraint added as NOT VALID leaves existing rows alone, so it is no change to report.
  // Neither is any other change of a domain, such as SET DEFAULT.
  if (!constraint || constraint.notValid) return undefined
  return {
    kind: 'typeChange',
    type,
    does: constraint.kind === 'not null' ? 'not null' : 'check',
  }
}

function alterAction(reader: TokenReader): AlterAction {
  // Taken before readAction runs, because reading moves the offset.
  const place = { start: reader.offset, end: reader.end }
  return { ...place, ...readAction(reader) }
}

/**
 * The conditional type applies Omit to each member of the union in turn. Omit on the union as a
 * whole would keep only the properties they share, and so lose `column`, `constraint` and the
 * like.
 */
type WithoutPlace<T> = T extends unknown ? Omit<T, keyof Place> : never

function readAction(reader: TokenReader): WithoutPlace<AlterAction> {
  const other = (lock: LockMode) => ({ kind: 'other', lock }) as const
  if (reader.take('add')) {
    // The word COLUMN settles that a column follows, so no constraint is looked for, even if the
    // next word resembles one.
    const constraint = reader.sees('column') ? undefined : tableConstraint(reader)
    if (constraint) return { kind: 'addConstraint', constraint }
    reader.take('column')
    reader.take('if', 'not', 'exists')
    const column = columnDefinition(reader)
    return column ? { kind: 'addColumn', column } : other('ACCESS EXCLUSIVE')
  }
  if (reader.take('drop')) {
    const isConstraint = reader.take('constraint')
    // COLUMN may be left out, so any DROP that does not say CONSTRAINT is read as dropping a
    // column.
    if (!isConstraint) reader.take('column')
    reader.take('if', 'exists')
    const name = reader.name() ?? ''
    return isConstraint ? { kind: 'dropConstraint', name } : { kind: 'dropColumn', column: name }
  }
  if (reader.take('rename')) {
    if (reader.take('to')) return { kind: 'rename', to: reader.name() ?? '' }
    if (reader.take('constraint')) return other('ACCESS EXCLUSIVE')
    reader.take('column')
    return { kind: 'renameColumn', column: reader.name() ?? '' }
  }
  if (reader.take('validate', 'constraint')) return { kind: 'validate', name: reader.name() ?? '' }
  // Must come before the plain ALTER below, which would read CONSTRAINT as a column's name.
  if (reader.take('alter', 'constraint')) return other('ACCESS EXCLUSIVE')
  if (reader.take('alter')) return alterColumn(reader)
  if (reader.take('attach', 'partition') || reader.take('detach', 'partition')) {
    const attaches = reader.sql.slice(0, reader.lastEnd).toLowerCase().includes('attach')
    const partition = reader.relation()
    if (!partition) return other('ACCESS EXCLUSIVE')
    if (attaches) return { kind: 'attachPartition', partition }
    return { kind: 'detachPartition', partition, concurrently: reader.take('concurrently') }
  }
  return otherAction(reader)
}

const USING = new Set(['using', 'collate'])

function alterColumn(reader: TokenReader): WithoutPlace<AlterAction> {
  reader.take('column')
  const column = reader.name() ?? ''
  if (reader.take('set', 'not', 'null')) return { kind: 'setNotNull', column }
  if (reader.take('set', 'data', 'type') || reader.take('type')) {
    const start = reader.offset
    // The type ends at COLLATE or USING: `TYPE numeric(10, 2) USING a::numeric` gives `numeric(10,
    // 2)`, and `a::numeric` for `using`.
    reader.skipTo(USING)
    const type = reader.sql.slice(start, reader.lastEnd)
    // A collation can have a schema like a table, so it is read as one and dropped; only then can
    // USING be found.
    if (reader.take('collate')) reader.relation()
    const using = reader.take('using') ? reader.sql.slice(reader.offset, reader.end) : undefined
    return { kind: 'changeType', column, type, using }
  }
  const isLight =
    reader.sees('set', 'statistics') || reader.sees('set', '(') || reader.sees('reset', '(')
  // Whatever is not known to be light, such as SET DEFAULT or DROP NOT NULL, gets the strongest
  // lock.
  return { kind: 'other', lock: isLight ? 'SHARE UPDATE EXCLUSIVE' : 'ACCESS EXCLUSIVE' }
}

function otherAction(reader: TokenReader): WithoutPlace<AlterAction> {
  if (reader.sees('set', '(') || reader.sees('reset', '(')) {
    return { kind: 'other', lock: 'SHARE UPDATE EXCLUSIVE' }
  }
  if (reader.sees('cluster') || reader.sees('set', 'without', 'cluster')) {
    return { kind: 'other', lock: 'SHARE UPDATE EXCLUSIVE' }
  }
  // ENABLE and DISABLE also apply to rules and row level security. Only triggers get by with the
  // weaker lock, so the word is checked past an optional ALWAYS or REPLICA.
  const switchesTrigger = /^(?:enable|disable)\s+(?:(?:always|replica)\s+)?trigger\b/i
  if (switchesTrigger.test(reader.sql.slice(reader.offset))) {
    return { kind: 'other', lock: 'SHARE ROW EXCLUSIVE' }
  }
  for (const rewriting of ['logged', 'unlogged', 'tablespace', 'access']) {
    if (!reader.sees('set', rewriting)) continue
    // SET ACCESS is no full name of the clause, so that one is spelled out; the others are just
    // put in capitals.
    const rewrites = rewriting === 'access' ? 'SET ACCESS METHOD' : `SET ${rewriting.toUpperCase()}`
    return { kind: 'other', lock: 'ACCESS EXCLUSIVE', rewrites }
  }
  // The fallback for everything not named above, again with the strongest lock.
  return { kind: 'other', lock: 'ACCESS EXCLUSIVE', movesTable: reader.sees('set', 'schema') }
}

function drop(reader: TokenReader): DdlStatement | undefined {
  if (reader.take('index')) {
    const afterIndex = reader.lastEnd
    const concurrently = reader.take('concurrently')
    reader.take('if', 'exists')
    const names = reader.relations()
    return { kind: 'dropIndex', concurrently, cascade: reader.take('cascade'), names, afterIndex }
  }
  if (reader.take('trigger') || reader.take('policy') || reader.take('rule')) {
    // The object's own name comes first, as in `DROP POLICY p ON t`, and onTable skips it.
    return onTable(reader, 'ACCESS EXCLUSIVE')
  }
  if (reader.sees('tablespace')) return refusedInTransaction('DROP TABLESPACE')
  if (reader.take('type') || reader.take('domain')) {
    reader.take('if', 'exists')
    const type = reader.relation()
    // Without CASCADE, the server refuses to drop a type that a table uses.
    return type && reader.take('cascade') ? { kind: 'typeChange', type, does: 'drop' } : undefined
  }
  const what = droppedKind(reader)
  if (!what) return undefined
  reader.take('if', 'exists')
  // Properties are evaluated from top to bottom, so the names are read before CASCADE is looked
  // for. Swapping the two would make `cascade` false for every list of names.
  return { kind: 'drop', what, names: reader.relations(), cascade: reader.take('cascade') }
}

function droppedKind(reader: TokenReader): Dropped | undefined {
  if (reader.take('materialized', 'view')) return 'materialized view'
  // A foreign table is reported as a plain table.
  reader.take('foreign')
  if (reader.take('table')) return 'table'
  if (reader.take('view')) return 'view'
  if (reader.take('schema')) return 'schema'
  return reader.take('database') ? 'database' : undefined
}

function vacuum(reader: TokenReader): DdlStatement {
  const options = reader.group()
  // An option can be switched off, so `(FULL, VERBOSE)` is full, but `(FULL false)` is not.
  let full = options?.items().some((item) => item.take('full') && !isOff(item)) ?? false
  for (const word of ['full', 'freeze', 'verbose', 'analyze']) {
    // `take` stands first so that it runs even when `full` is already true. The other way round,
    // the word would stay unread and be mistaken for a table.
    full = (reader.take(word) && word === 'full') || full
  }
  const tables = tablesWithColumns(reader)
  if (full) return { kind: 'vacuumFull', tables }
  return { ...locking('SHARE UPDATE EXCLUSIVE', tables), refusedInTransaction: 'VACUUM' }
}

const isOff = (option: TokenReader) => ['false', 'off', '0'].some((word) => option.sees(word))

function tablesWithColumns(reader: TokenReader): RelationName[] {
  const tables = []
  // Each table has a reader of its own, so a list of columns behind the name, as in `ANALYZE t (a,
  // b), u`, is left unread without disturbing the next table.
  for (const item of reader.items()) {
    item.take('only')
    const table = item.relation()
    if (table) tables.push(table)
  }
  return tables
}

function reindex(reader: TokenReader): DdlStatement | undefined {
  reader.group()
  const isTable = reader.take('table')
  if (!isTable && !reader.take('index')) {
    if (reader.sees('schema')) return refusedInTransaction('REINDEX SCHEMA')
    return refusedInTransaction('REINDEX DATABASE')
  }
  const concurrently = reader.take('concurrently')
  const mode = concurrently ? 'SHARE UPDATE EXCLUSIVE' : 'SHARE'
  const named = reader.relation()
  // The text does not tell which table an index belongs to, so the index is handed on by itself
  // and `locks` stays empty.
  const index = isTable ? undefined : named
  return { ...locking(mode, isTable ? one(named) : []), index, work: 'index', concurrently }
}

function lockTable(reader: TokenReader): DdlStatement | undefined {
  reader.take('table')
  const tables = reader.relations()
  // Without a mode, the server takes its strongest lock.
  if (!reader.take('in')) return locking('ACCESS EXCLUSIVE', tables)
  const start = reader.offset
  reader.skipTo(new Set(['mode']))
  // Brought into the spelling of LockMode: `in share  row exclusive mode` gives `SHARE ROW
  // EXCLUSIVE`, whatever the case and spacing.
  const mode = reader.sql.slice(start, reader.lastEnd).toUpperCase().replace(/\s+/g, ' ')
  return locking(mode as LockMode, tables)
}

function commentOnColumn(reader: TokenReader): DdlStatement | undefined {
  const start = reader.offset
  const names: string[] = []
  do names.push(reader.name() ?? '')
  while (reader.take('.'))
  // The last name is the column. For `app.orders.id`, dropping it and reversing the rest gives
  // `orders` as the name and `app` as the schema; for `orders.id` the schema is undefined. A lone
  // name leaves no table and ends without a result.
  const [name, schema] = names.slice(0, -1).reverse()
  if (!name) return undefined
  const text = reader.sql.slice(start, reader.lastEnd)
  const table = text.slice(0, text.lastIndexOf('.')).trimEnd()
  return locking('SHARE UPDATE EXCLUSIVE', [{ schema, name, text: table }])
}

const ON = new Set(['on'])

/** Reads a statement that names its table after ON or another word, such as CREATE TRIGGER … ON table. */
function onTable(reader: TokenReader, mode: LockMode, word = 'on'): DdlStatement | undefined {
  reader.skipTo(word === 'on' ? ON : new Set([word]))
  // Undefined if the word never came; if it came without a readable name, the result has no locks.
  return reader.take(word) ? locking(mode, one(reader.relation())) : undefined
}

function locking(mode: LockMode, tables: readonly RelationName[]): OtherStatement {
  return { kind: 'other', locks: tables.map((table) => ({ table, mode })) }
}

function refusedInTransaction(name: string): DdlStatement {
  return { kind: 'other', locks: [], refusedInTransaction: name }
}

/**
 * Turns a name that may be missing into a list, so that callers can pass it on without checking.
 */
function one(relation: RelationName | undefined): RelationName[] {
  return relation ? [relation] : []
}
