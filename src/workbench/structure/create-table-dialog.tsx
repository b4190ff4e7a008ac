/*
 * Collects what a new table should look like and shows the SQL for it while the user types.
 * TableForm holds all the state; on each render tableSql turns it into statements or a problem
 * text, and those same statements feed both the preview and the create call, so the two cannot
 * drift apart. The column grid keeps no state: an edit goes up as a partial change, becomes a new
 * rows array in TableForm and comes back down as props. Creating needs at least one statement and
 * a preview that does not block.
 */
import { Plus, X } from 'lucide-react'
import { useState } from 'react'
import { quoteIdent } from '../../shared/sql/postgres-names'
import { errorText } from '../../shared/errors/error-text'
import type { ColumnSpec } from '../store/structure/structure-parts'
import { Button } from '../ui/button'
import { Checkbox } from '../ui/checkbox'
import { Field } from '../ui/field'
import { Input } from '../ui/input'
import { Pill } from '../ui/pill'
import { CreateDialog, CreateForm } from './create-dialog'
import { buildCreateTable } from './ddl/create-table'
import { CellInput } from './inputs/cell-input'
import { SchemaField } from './inputs/schema-field'
import { SqlPreview } from './inputs/sql-preview'
import { PgTypeDatalist, TypeInput } from './inputs/type-input'
import type { StructureDialogProps } from './structure-dialog-props'
import { useCreation } from './use-creation'

/**
 * Holds no form state itself: everything except open goes on to TableForm, and onClose serves both
 * the dialog frame and the form.
 */
export function CreateTableDialog({ open, ...form }: StructureDialogProps) {
  return (
    <CreateDialog
      open={open}
      title="Create table"
      description="The SQL below is exactly what runs."
      onClose={form.onClose}
    >
      <TableForm {...form} />
    </CreateDialog>
  )
}

/**
 * A column as the SQL builder takes it, plus an identity for React. The name cannot serve as key,
 * since it changes with each keystroke and may be empty or used twice.
 */
interface ColumnRow extends ColumnSpec {
  readonly key: number
}

/**
 * Shared by the whole module and only ever counted up, so a key is not used again after its row is
 * removed or the form is mounted anew.
 */
let lastKey = 0

/**
 * The given fields are spread last and win over the defaults: newRow() is a nullable text column
 * without a name, while the first row of a new form turns into a bigserial key that is not
 * nullable.
 */
function newRow(column: Partial<ColumnSpec> = {}): ColumnRow {
  return { key: ++lastKey, name: '', type: 'text', nullable: true, ...column }
}

function TableForm({ schema: initial, onClose }: Omit<StructureDialogProps, 'open'>) {
  // The schema from the props is only the starting value; a later change of the prop does not
  // overwrite what was picked here.
  const [schema, setSchema] = useState(initial)
  const [typedName, setName] = useState('')
  const [comment, setComment] = useState('')
  // Passed as a function so that it runs for the first render only; a plain array would call
  // newRow and use up keys on every render. The second row is an empty one to type in and stays
  // out of the SQL until it has a name.
  const [rows, setRows] = useState(() => [
    newRow({ name: 'id', type: 'bigserial', nullable: false, primaryKey: true }),
    newRow(),
  ])
  // Reported by SqlPreview through onBlockedChange. While it is true, creating stays off even if
  // there are statements.
  const [isBlocked, setBlocked] = useState(false)
  const { isBusy, error, create, cancel } = useCreation(onClose)
  // The input keeps the raw text, so a space can be typed, while the SQL and the create call get
  // the trimmed name: ' orders ' becomes 'orders', and blanks alone count as no name.
  const name = typedName.trim()
  const { statements, problem } = tableSql({ schema, name, comment, rows })

  return (
    <CreateForm
      what="table"
      canCreate={statements.length > 0 && !isBlocked}
      isBusy={isBusy}
      error={error}
      onCreate={() => void create({ what: 'table', schema, name, statements })}
      onCancel={cancel}
    >
      <div className="flex gap-3">
        <Field label="Table name" className="flex-2">
          {(control) => (
            <Input
              {...control}
              spellCheck={false}
              autoComplete="off"
              className="font-mono"
              value={typedName}
              onChange={({ target }) => setName(target.value)}
            />
          )}
        </Field>
        <SchemaField initial={initial} value={schema} onChange={setSchema} />
      </div>
      <Field label="Comment (optional)">
        {(control) => (
          <Input {...control} value={comment} onChange={({ target }) => setComment(target.value)} />
        )}
      </Field>
      <ColumnRows rows={rows} onChange={setRows} />
      <SqlPreview
        sql={statements.map((statement) => `${statement};`).join('\n')}
        error={problem}
        emptyText={`Name the table to see the SQL for ${quoteIdent(schema)}.…`}
        onBlockedChange={setBlocked}
      />
    </CreateForm>
  )
}

/**
 * Runs during render, so it must neither throw nor change anything. Whenever statements is empty,
 * the Create button is off, whether or not there is a problem to show.
 */
function tableSql({
  rows,
  ...table
}: {
  schema: string
  name: string
  comment: string
  rows: readonly ColumnRow[]
}): { statements: readonly string[]; problem: string | null } {
  // A missing name is the normal state of a fresh form and no mistake, so no problem is reported
  // and the preview gets its hint text instead.
  if (table.name === '') return { statements: [], problem: null }
  // A row without a name is left out, unless it is marked as the key: there the name was forgotten.
  const columns = rows.filter(({ name, primaryKey }) => name.trim() !== '' || primaryKey)
  // The builder refuses a table by throwing. Uncaught, that would break the rendering of the form
  // in the middle of typing; here it becomes a message beside the input that caused it.
  try {
    return { statements: buildCreateTable({ ...table, columns }), problem: null }
  } catch (error) {
    return { statements: [], problem: errorText(error) }
  }
}

/**
 * Rows are changed by position but known to React by key. With three rows, removing the first
 * relabels the others as Column 1 and Column 2, yet their inputs stay mounted. Both with and
 * toSpliced return a new array, which React needs to notice the change. The remove button is
 * disabled on the last row, so the list never gets empty.
 */
function ColumnRows({
  rows,
  onChange,
}: {
  rows: readonly ColumnRow[]
  onChange: (rows: ColumnRow[]) => void
}) {
  return (
    <div className="flex flex-col items-start gap-1.5">
      <PgTypeDatalist />
      <table className="w-full table-fixed border-separate border-spacing-0 rounded-sm border border-line-strong">
        <thead className="text-left text-12">
          <tr>
            <th className={headCell}>Column</th>
            <th className={headCell}>Type</th>
            <th title="Primary key" className={`${headCell} w-10`}>
              PK
            </th>
            <th className={`${headCell} w-17`}>Not null</th>
            <th className={headCell}>Default</th>
            <td className="w-8" />
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <ColumnFields
              key={row.key}
              label={`Column ${index + 1}`}
              column={row}
              onChange={(change) => onChange(rows.with(index, { ...row, ...change }))}
            >
              <Button
                type="button"
                variant="ghost"
                size="icon-xs"
                aria-label={`Remove column ${index + 1}`}
                title={`Remove column ${index + 1}`}
                className="mx-auto flex"
                disabled={rows.length === 1}
                onClick={() => onChange(rows.toSpliced(index, 1))}
              >
                <X />
              </Button>
            </ColumnFields>
          ))}
        </tbody>
      </table>
      <Pill onClick={() => onChange([...rows, newRow()])}>
        <Plus /> Add column
      </Pill>
    </div>
  )
}

/**
 * Reports just the fields that changed; the caller merges them into the row, which keeps its key
 * that way. Ticking the primary key also sets nullable to false. Unticking it leaves nullable
 * alone, so the column stays NOT NULL until that box is cleared too.
 */
function ColumnFields({
  label,
  column,
  onChange,
  children,
}: {
  label: string
  column: ColumnSpec
  onChange: (change: Partial<ColumnSpec>) => void
  children: React.ReactNode
}) {
  // primaryKey and default may be absent from a column and are then shown as an unticked box and
  // an empty input. A key column shows Not null as ticked and locked, whatever nullable says.
  const { name, type, nullable, primaryKey = false, default: value } = column
  return (
    <tr>
      <td className={bodyCell}>
        <CellInput
          aria-label={`${label} name`}
          placeholder="column_name"
          value={name}
          onChange={({ target }) => onChange({ name: target.value })}
        />
      </td>
      <td className={bodyCell}>
        <TypeInput
          aria-label={`${label} type`}
          value={type}
          onChange={({ target }) => onChange({ type: target.value })}
        />
      </td>
      <td className={`${bodyCell} px-2`}>
        <Checkbox
          aria-label={`${label} primary key`}
          className="flex"
          checked={primaryKey}
          onCheckedChange={(checked) =>
            onChange(
              checked === true ? { primaryKey: true, nullable: false } : { primaryKey: false },
            )
          }
        />
      </td>
      <td className={`${bodyCell} px-2`}>
        <Checkbox
          aria-label={`${label} not null`}
          className="flex"
          checked={!nullable || primaryKey}
          disabled={primaryKey}
          onCheckedChange={(checked) => onChange({ nullable: checked !== true })}
        />
      </td>
      <td className={bodyCell}>
        <CellInput
          aria-label={`${label} default`}
          placeholder="NULL"
          value={value ?? ''}
          onChange={({ target }) => onChange({ default: target.value })}
        />
      </td>
      <td className="border-t border-line-soft">{children}</td>
    </tr>
  )
}

/**
 * These two stand below the components that use them, which works because they are read only when
 * a component renders, after the whole module has run.
 */
const headCell = 'h-6.5 px-2 font-semibold border-r border-line-soft'
const bodyCell = 'h-7 border-t border-r border-line-soft'
