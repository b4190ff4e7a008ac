// The import that a filled-in form stands for, and the SQL that safe mode judges it by.

import { errorText } from '../../../shared/errors/error-text'
import { rowsPerBatch } from '../../../shared/imports/rows-per-batch'
import type { ImportJobSpec, ImportPreviewResult } from '../../../shared/imports/import-job'
import { qualifiedName, quoteIdent } from '../../../shared/sql/postgres-names'
import { buildCreateTable } from '../ddl/create-table'
import type { TableName } from '../inputs/table-chooser'
import type { ColumnMapping } from './column-mapping'
import { tableNameFrom } from './column-names'
import { scriptText, showsWholeScript } from './script-preview'

/**
 * The two omitted fields have to be added before the plan is a full ImportJobSpec.
 */
export type PlannedJob = Omit<ImportJobSpec, 'jobId' | 'connectionGen'>

export type ImportPlan =
  | { readonly state: 'incomplete' } // something is still to be chosen
  | { readonly state: 'refused'; readonly problem: string }
  | {
      readonly state: 'ready'
      readonly job: PlannedJob
      readonly sql: string
      readonly isWhole: boolean // whether `sql` holds all that would run
    }

export interface ImportForm {
  readonly fileName: string
  readonly preview: ImportPreviewResult
  readonly table: TableName // the name is empty until one is chosen
  readonly mapping: ColumnMapping
}

/**
 * A script is settled first, before the table name is looked at, because it can be ready without
 * one. For the other formats an empty name ends the work early, and errors thrown by the helpers
 * become the `problem` of a refusal, so a caller handles states and not exceptions for them.
 */
export function planImport({ fileName, preview, table, mapping }: ImportForm): ImportPlan {
  const { path: filePath, format, csv, columns: labels, types } = preview
  // A line comment ends at a line break, so a path that contains one would spill its remainder
  // into the SQL. Each CR or LF becomes a space.
  const about = `-- Import ${filePath.replace(/[\r\n]/g, ' ')}`
  if (format === 'sql') {
    const name = table.name || tableNameFrom(fileName) // only names the run in the audit log
    const job = { filePath, format, schema: table.schema, table: name }
    const sql = [
      about,
      '-- Runs every statement of the file in one transaction:',
      scriptText(preview),
    ].join('\n')
    const isWhole = showsWholeScript(preview)
    return { state: 'ready', job: { ...job, columns: [], preStatements: [] }, sql, isWhole }
  }
  if (table.name === '') return { state: 'incomplete' }
  try {
    // `position` is the index in the file, which is why it can also look up the mapping, the
    // labels and the proposed types here, even after skipped columns were dropped.
    const columns = mappedColumns(mapping).map(({ target, position }) => {
      const type = mapping.into === 'new' ? mapping.columns[position]!.type.trim() : undefined
      // With CSV settings the source is a position, otherwise it is the label. `proposedType` is
      // set only for a new table whose trimmed type equals the one in the preview: 'text ' over a
      // proposed 'text' keeps it, 'varchar' does not.
      return {
        target,
        source: csv ? position : labels[position]!,
        ...(type !== undefined && type === types[position] && { proposedType: type }),
      }
    })
    // This runs before checkTargets, so when both would throw, the error about the table
    // definition is the one reported.
    const preStatements = mapping.into === 'new' ? createTable(table, mapping) : []
    checkTargets(columns.map(({ target }) => target))
    const source = { filePath, format, ...(csv && { csv }), fileColumns: labels }
    const job = { ...source, columns, preStatements }
    const names = columns.map(({ target }) => quoteIdent(target)).join(', ')
    const sql = [
      about,
      ...preStatements.map((statement) => `${statement};`),
      `-- then, in batches of up to ${rowsPerBatch(columns.length)} rows, all in one transaction:`,
      `INSERT INTO ${qualifiedName(table.schema, table.name)} (${names}) VALUES (...);`,
    ].join('\n')
    const { schema, name } = table
    // The text counts as whole although VALUES (...) stands for the rows, since the statements
    // before the insert are all listed.
    return { state: 'ready', job: { ...job, schema, table: name }, sql, isWhole: true }
  } catch (error) {
    return { state: 'refused', problem: errorText(error) }
  }
}

/**
 * Skipped columns are dropped only after each target was paired with its index: [null, 'a'] gives
 * one entry with target a and position 1. Filtering first would shift the positions.
 */
function mappedColumns(mapping: ColumnMapping): { target: string; position: number }[] {
  const targets =
    mapping.into === 'existing'
      ? mapping.targets
      : mapping.columns.map(({ name, isImported }) => (isImported ? name : null))
  return targets.flatMap((target, position) => (target === null ? [] : [{ target, position }]))
}

/**
 * Only ticked columns get into the table, and all of them are nullable.
 */
function createTable(table: TableName, { columns }: ColumnMapping & { into: 'new' }): string[] {
  const imported = columns.filter(({ isImported }) => isImported)
  const specs = imported.map(({ name, type }) => ({ name, type, nullable: true }))
  return buildCreateTable({ ...table, columns: specs })
}

/**
 * Names are compared exactly, so id and Id count as two columns. The messages reach the form
 * through planImport.
 */
function checkTargets(targets: readonly string[]): void {
  if (targets.length === 0) throw new Error('Map at least one column')
  const seen = new Set<string>()
  for (const target of targets) {
    if (seen.has(target)) throw new Error(`Column "${target}" is mapped twice`)
    seen.add(target)
  }
}
