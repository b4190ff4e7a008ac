// What is wrong with changing a table this way, while applications use it?

import { DANGER_WORDS } from '../../../shared/sql/dangers-of-sql'
import { plainIdent } from '../../../shared/sql/postgres-names'
import type { Found } from './finding'
import { judgeForeignKey } from './judge-foreign-key'
import { refusedConcurrently } from './judge-index'
import type { AlterAction, AlterTable, ColumnDefinition, TableConstraint } from './parse-ddl'
import { addColumnRewrite, mayChangeValues, typeChangeRewrites } from './rewrites-table'
import { buildIndexFirst, proveNotNull, validateLater, type StatementCode } from './safer-script'
import type { ScriptContext } from './script-context'

/**
 * Judges each action by itself and joins the results into one list. The actions share the parsed
 * statement, its code, the script context and one answer about type changes, so a warning on one
 * action may depend on another action of the same ALTER TABLE.
 */
export function judgeAlterTable(
  alter: AlterTable,
  code: StatementCode,
  script: ScriptContext,
): Found[] {
  // For a table that the script context counts as new, only foreign keys are looked at. Of these
  // only the missing index can be reported, since judgeForeignKey leaves out the check of rows
  // when the table is new. That finding brings its own place, so none is filled in here.
  if (script.isNew(alter.table)) {
    return alter.actions.flatMap((action) => judgeForeignKey(alter, action, code, script))
  }
  // Worked out once for the whole statement. If one of two type changes may alter values, the
  // findings for both carry the extra warning.
  const keeps = keepsValues(alter, script)
  return alter.actions.flatMap((action) => {
    const { start, end } = action
    const judged = judgeAction(alter, action, code, script, keeps)
    const found = judged.filter((one) => one !== undefined)
    // The place of the action comes first in the spread, so that a finding with a place of its own
    // keeps it. A rule must leave `place` out to get this default, since an explicit undefined
    // would overwrite it.
    return found.map((one) => ({ place: { start, end }, ...one }))
  })
}

/** Whether it changes types of columns, and all of them are known to hold the stored values as they are. */
export function keepsValues({ table, actions }: AlterTable, script: ScriptContext): boolean {
  // `typeOf` is asked for the type of the column as the script context knows it, which
  // mayChangeValues weighs against the new one.
  const changes = actions.filter((action) => action.kind === 'changeType')
  const mayChange = (change: (typeof changes)[number]) =>
    mayChangeValues(change, script.typeOf(table, change.column))
  // The length has to be tested, because `some` is false for an empty list. A statement that
  // merely adds a column would otherwise count as a type change that keeps its values.
  return changes.length > 0 && !changes.some(mayChange)
}

/**
 * Rules that have nothing to say may return undefined inside the list, which judgeAlterTable
 * filters out. There is no default case: with strict null checks, a new kind of action does not
 * compile until it is given a case here.
 */
function judgeAction(
  alter: AlterTable,
  action: AlterAction,
  code: StatementCode,
  script: ScriptContext,
  keepsAllValues: boolean,
): (Found | undefined)[] {
  const { table } = alter
  const name = table.text
  switch (action.kind) {
    case 'addColumn':
      return [
        ...judgeNewColumn(name, action.column, script),
        ...judgeForeignKey(alter, action, code, script),
      ]
    // The two calls don't overlap: judgeConstraint returns undefined for a foreign key, and
    // judgeForeignKey returns an empty list for any other constraint.
    case 'addConstraint':
      return [
        judgeConstraint(alter, action.constraint, code, script),
        ...judgeForeignKey(alter, action, code, script),
      ]
    // PostgreSQL skips the look at every row when a valid CHECK already proves that the column
    // holds no NULL. This is why the advice goes by way of a constraint that is validated first.
    case 'setNotNull':
      if (script.isFilled(table, action.column)) return []
      return [
        {
          id: 'set-not-null',
          message:
            `Nobody can read or write ${name} while every row is looked at. ` +
            `Prove it first with a CHECK (${plainIdent(action.column)} IS NOT NULL) that is added NOT VALID ` +
            'and then validated.',
          fix: proveNotNull(alter, action.column, code, script),
        },
      ]
    case 'changeType': {
      // Undefined when the table is unknown or its columns are not loaded yet. typeChangeRewrites
      // must then decide without the old type, so the finding may change once the columns arrive.
      const oldType = script.existing(table)?.columns.get(action.column)?.dataType
      if (!typeChangeRewrites(action, oldType)) return []
      return [
        {
          id: 'change-column-type',
          message:
            `Nobody can read or write ${name} while every row and index is written anew. ` +
            (keepsAllValues ? '' : `${DANGER_WORDS.newType} `) +
            'Add a column of the new type, copy the values in batches, and switch over to it.',
        },
      ]
    }
    case 'dropColumn':
      return [
        {
          id: 'drop-column',
          message:
            `The values of ${plainIdent(action.column)} are gone after COMMIT, and queries that still name it fail. ` +
            'Drop it once no running application reads or writes it.',
        },
      ]
    case 'renameColumn':
      return [
        {
          id: 'rename-column',
          message:
            `Queries that still say ${plainIdent(action.column)} fail at once. ` +
            'Add a column of the new name, fill both for a while, and drop the old one later.',
        },
      ]
    case 'rename':
      // Once the script gives the old name to something else, as the message advises with a view,
      // the rename is no longer reported.
      if (script.isNamedAgain(table)) return []
      return [
        {
          id: 'rename-table',
          message:
            `Queries that still say ${name} fail at once. ` +
            'In the same transaction, create a view of the old name for them.',
        },
      ]
    case 'dropConstraint':
      return [judgeDroppedConstraint(alter, action.name, script)]
    case 'validate':
      return [judgeValidation(alter, action.name, script)]
    case 'detachPartition':
      // A plain DETACH PARTITION gets no finding here. With CONCURRENTLY it gets one inside a
      // transaction, where the server refuses to run it.
      if (!action.concurrently || !script.inTransaction) return []
      return [refusedConcurrently('DETACH PARTITION')]
    case 'attachPartition':
      return []
    case 'other':
      // `rewrites` is both the condition and the start of the message, so it has to hold words
      // that can be shown to the user.
      if (!action.rewrites) return []
      return [
        {
          id: 'vacuum-full-cluster',
          message:
            `${action.rewrites} copies ${name} as well, and nobody can read or write it meanwhile. ` +
            'Run it when the application may stand still.',
        },
      ]
  }
}

/**
 * Up to three findings for one column, one from each group: a rewrite or a missing value, a key or
 * a unique index, and a CHECK. For `id int PRIMARY KEY` without a default, and with no reason to
 * rewrite, it reports both the missing value and the building of the key.
 */
function judgeNewColumn(
  table: string,
  column: ColumnDefinition,
  script: ScriptContext,
): (Found | undefined)[] {
  const found: Found[] = []
  const reason = addColumnRewrite(column, script.known)
  // DEFAULT NULL gives the old rows no value, so it counts as no default. The word boundary
  // matters: `NULL::text` matches, while `nullif(1, 2)` does not and counts as a value.
  const hasValue =
    column.generated || (column.defaultValue && !/^null\b/i.test(column.defaultValue))
  if (reason) {
    found.push({
      id: 'add-column-volatile-default',
      message:
        `Nobody can read or write ${table} while every row is written anew, since ${reason}. ` +
        'Add the column empty, set its default, and fill the old rows in batches.',
    })
  } else if ((column.notNull || column.primaryKey) && !hasValue) {
    // PRIMARY KEY is tested along with NOT NULL because it implies it, so old rows without a value
    // make either of them fail.
    found.push({
      id: 'add-column-not-null-no-default',
      message:
        `It fails as soon as ${table} has a row, which would hold NULL. ` +
        'Give it a DEFAULT, or add it without NOT NULL and set that once it is filled.',
    })
  }
  // A primary key brings its own unique index, so a column marked as both is reported once, as a
  // key.
  if (column.primaryKey) {
    found.push({
      id: 'change-primary-key',
      message:
        `Nobody can read or write ${table} while the key is built. ` +
        'Add and fill the column, build a unique index CONCURRENTLY, and make that the key.',
    })
  } else if (column.unique) {
    found.push({
      id: 'create-unique-index-non-concurrent',
      message:
        `Nobody can read or write ${table} while the index is built. ` +
        'Add the column without UNIQUE, and create a unique index CONCURRENTLY.',
    })
  }
  if (column.check) {
    found.push({
      id: 'add-check-not-valid',
      message:
        `Nobody can read or write ${table} while every row is checked. ` +
        'Add the column without its CHECK, then the constraint NOT VALID, and validate it.',
    })
  }
  return found
}

/**
 * Judges a constraint that is added to a table with rows. A fix is attached where safer-script can
 * offer one, and its result may be undefined as well.
 */
function judgeConstraint(
  alter: AlterTable,
  constraint: TableConstraint,
  code: StatementCode,
  script: ScriptContext,
): Found | undefined {
  const table = alter.table.text
  const { kind, usingIndex, notValid } = constraint
  // USING INDEX takes over an index that is already built, and NOT VALID leaves the old rows
  // unchecked, so neither holds the table for long. Foreign keys belong to judgeForeignKey.
  // Leaving here also narrows `kind`, so the switch needs no case for them.
  if (usingIndex || notValid || kind === 'foreign key') return undefined
  const standsStill = `Nobody can read or write ${table} while`
  switch (kind) {
    case 'check':
      return {
        id: 'add-check-not-valid',
        message: `${standsStill} every row is checked. Add it NOT VALID, and validate it after that.`,
        fix: validateLater(alter, constraint, code, script),
      }
    case 'not null':
      // The assertion relies on the parser to set `notNullColumn` for each constraint of this
      // kind.
      if (script.isFilled(alter.table, constraint.notNullColumn!)) return undefined
      return {
        id: 'set-not-null',
        message: `${standsStill} every row is looked at. Add it NOT VALID, and validate it after that.`,
        fix: validateLater(alter, constraint, code, script),
      }
    // There is no fix, since PostgreSQL accepts USING INDEX for unique and primary keys but not
    // for EXCLUDE.
    case 'exclude':
      return {
        id: 'create-unique-index-non-concurrent',
        message: `${standsStill} its index is built, which PostgreSQL cannot do concurrently. Run it when the application may stand still.`,
      }
    case 'unique':
      return {
        id: 'create-unique-index-non-concurrent',
        message: `${standsStill} its index is built. Create a unique index CONCURRENTLY, and add the constraint USING INDEX.`,
        fix: buildIndexFirst(alter, constraint, code, script),
      }
    case 'primary key': {
      // Adding a key USING INDEX also sets its columns NOT NULL, which reads the whole table
      // unless they are known to be filled. For a key on (a, b) where just a is filled, the
      // finding therefore comes without a fix.
      const isFilled = constraint.columns.every((column) => script.isFilled(alter.table, column))
      return {
        id: 'change-primary-key',
        message: `${standsStill} its index is built. Create a unique index CONCURRENTLY, and add the key USING INDEX.`,
        fix: isFilled ? buildIndexFirst(alter, constraint, code, script) : undefined,
      }
    }
  }
}

function judgeDroppedConstraint(
  { table, actions }: AlterTable,
  name: string,
  script: ScriptContext,
): Found | undefined {
  const index = script.existing(table)?.indexes.find((index) => index.name === name)
  // If the index is known, its `primary` flag decides, whatever its name. Otherwise the name that
  // PostgreSQL gives by default has to do: for the table `orders`, that is `orders_pkey`.
  if (!(index ? index.primary : name === `${table.name}_pkey`)) return undefined
  // Dropping the old key and adding a new one USING INDEX in the same statement is just what the
  // message advises, so it is not reported. A new key without USING INDEX does not count as such a
  // swap.
  const isSwapped = actions.some(
    (action) =>
      action.kind === 'addConstraint' &&
      action.constraint.kind === 'primary key' &&
      action.constraint.usingIndex,
  )
  if (isSwapped) return undefined
  return {
    id: 'change-primary-key',
    message:
      `Without it ${table.text} takes duplicates, and upserts and replication that need the key fail. ` +
      'Build the new index CONCURRENTLY, then drop the old key and add the new one in one ALTER TABLE.',
  }
}

function judgeValidation(
  { table }: AlterTable,
  name: string,
  script: ScriptContext,
): Found | undefined {
  // VALIDATE alone takes a weak lock that lets reads and writes go on. The harm comes from the
  // stronger lock that ADD CONSTRAINT took earlier in the same transaction, so a constraint added
  // elsewhere yields nothing.
  const added = script.addedInSameTransaction(table, name)
  if (!added) return undefined
  // ADD FOREIGN KEY blocks writes but not reads, while the other constraints block both. The rule
  // and the wording follow from that.
  const isKey = added.kind === 'foreign key'
  return {
    id: isKey ? 'add-foreign-key-not-valid' : 'add-check-not-valid',
    message:
      `The lock of ADD CONSTRAINT is held until COMMIT, so nobody can ${isKey ? 'write to' : 'read or write'} ` +
      `${table.text} while every row is checked. Validate it after COMMIT.`,
  }
}
