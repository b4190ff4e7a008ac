import { KeyRound } from 'lucide-react'
import { memo } from 'react'
import type { ColumnEdit, StructureEdits } from '../../store/structure/structure-edits'
import type { ColumnSpec } from '../../store/structure/structure-parts'
import { Badge } from '../../ui/badge'
import { Checkbox } from '../../ui/checkbox'
import { ChoiceLabel } from '../../ui/label'
import { NullText } from '../../ui/null-text'
import { CellInput } from '../inputs/cell-input'
import { TypeInput } from '../inputs/type-input'
import type { CatalogColumn } from '../read-structure'
import { editColumn } from './edit-column'
import { FkLink } from './fk-link'
import { RowButton } from './row-button'
import type { EditChange } from './stage-edits'
import { ActionCell, Cell, Row, Section, type HeadCell } from './structure-table'
import { toggledInList } from './toggled-in-list'
import { useGrowingRows } from './use-growing-rows'

export interface SectionProps {
  edits: StructureEdits
  canEdit: boolean
  stage: (change: EditChange) => void
}

export function ColumnsSection({
  schema,
  columns,
  filter,
  edits,
  canEdit,
  stage,
}: SectionProps & { schema: string; columns: readonly CatalogColumn[]; filter: string }) {
  const wanted = filter.trim().toLowerCase()
  const shown = columns
    .map((column, index) => ({ column, ordinal: index + 1 }))
    .filter(({ column: { name, type } }) =>
      [name, type].some((text) => text.toLowerCase().includes(wanted)),
    )
  const { drawn, spacePx, spaceRef } = useGrowingRows(shown)
  const hasPrimaryKey = columns.some(({ primaryKey }) => primaryKey)
  return (
    <Section title="Columns" head={canEdit ? editableHead : readOnlyHead}>
      {drawn.map(({ column, ordinal }) => (
        <ColumnRow
          key={column.name}
          schema={schema}
          column={column}
          ordinal={ordinal}
          edit={edits.columnEdits.get(column.name)}
          isDropped={edits.droppedColumns.includes(column.name)}
          canEdit={canEdit}
          stage={stage}
        />
      ))}
      {spacePx > 0 && (
        <tr ref={spaceRef}>
          <td style={{ height: spacePx }} />
        </tr>
      )}
      {canEdit &&
        edits.addedColumns.map((column, index) => (
          <NewColumnRow
            key={index}
            column={column}
            index={index}
            hasPrimaryKey={hasPrimaryKey}
            stage={stage}
          />
        ))}
      {columns.length > 0 && shown.length === 0 && (
        <tr>
          <Cell sans colSpan={editableHead.length} className="text-center text-fg-2">
            no column matches "{filter}"
          </Cell>
        </tr>
      )}
    </Section>
  )
}

const readOnlyHead: readonly HeadCell[] = [
  { label: '#', width: 44 },
  { label: 'column_name', width: '18%' },
  { label: 'data_type', width: '18%' },
  { label: 'nullable', width: 72 },
  { label: 'default', width: '17%' },
  { label: 'key' },
]

const editableHead: readonly HeadCell[] = [
  ...readOnlyHead.slice(0, 5),
  { label: 'comment' },
  { label: 'key', width: '14%' },
  { label: '', width: 32 },
]

interface ColumnRowProps {
  schema: string
  column: CatalogColumn
  ordinal: number
  edit: ColumnEdit | undefined
  isDropped: boolean
  canEdit: boolean
  stage: (change: EditChange) => void
}

/** Memoised, so that typing into one row renders only that row. */
const ColumnRow = memo(function ColumnRow(props: ColumnRowProps) {
  const { schema, column, ordinal, edit, isDropped, canEdit, stage } = props
  const { name, primaryKey, unique, references } = column
  const toggleDrop = () =>
    stage((edits) => ({ ...edits, droppedColumns: toggledInList(edits.droppedColumns, name) }))
  return (
    <Row look={isDropped ? 'dropped' : edit ? 'edited' : 'plain'}>
      <Cell sans className="text-right text-11/6 text-fg-3 tabular-nums">
        {ordinal}
      </Cell>
      {canEdit && !isDropped ? (
        <ColumnFields column={column} edit={edit} stage={stage} />
      ) : (
        <ColumnTexts column={column} isDropped={isDropped} withComment={canEdit} />
      )}
      <Cell>
        <span className="flex h-6 items-center gap-1.5 font-sans">
          {primaryKey && <Badge>PK</Badge>}
          {unique && <Badge>UNIQUE</Badge>}
          {references && <FkLink target={references} from={schema} />}
        </span>
      </Cell>
      {canEdit && (
        <ActionCell>
          <RowButton
            label={`${isDropped ? 'Keep' : 'Drop'} column ${name}`}
            undo={isDropped}
            onClick={toggleDrop}
          />
        </ActionCell>
      )}
    </Row>
  )
})

function ColumnFields({
  column,
  edit = {},
  stage,
}: {
  column: CatalogColumn
  edit: ColumnEdit | undefined
  stage: (change: EditChange) => void
}) {
  const { name, primaryKey, generated } = column
  const shown = { ...column, ...edit }
  const change = (change: ColumnEdit) => stage((edits) => editColumn(edits, column, change))
  return (
    <>
      <Cell isField isEdited={edit.name !== undefined}>
        <span className="flex items-center">
          {primaryKey && <PrimaryKeyIcon className="ml-2" />}
          <CellInput
            aria-label={`Name of column ${name}`}
            value={shown.name}
            onChange={({ target }) => change({ name: target.value })}
          />
        </span>
      </Cell>
      <Cell isField isEdited={edit.type !== undefined}>
        <TypeInput
          aria-label={`Type of column ${name}`}
          value={shown.type}
          onChange={({ target }) => change({ type: target.value })}
        />
        {edit.type !== undefined && !generated && (
          <CellInput
            aria-label={`USING for column ${name}`}
            placeholder="USING expression"
            title="Optional USING clause for the conversion, e.g. col::integer"
            className="text-12"
            value={edit.using ?? ''}
            onChange={({ target }) => change({ using: target.value })}
          />
        )}
      </Cell>
      <Cell isField isEdited={edit.nullable !== undefined}>
        <CheckboxInCell
          label={`${name} nullable`}
          checked={shown.nullable}
          onChange={(nullable) => change({ nullable })}
        />
      </Cell>
      {generated ? (
        <Cell title={generated} className="text-fg-2">
          {generated}
        </Cell>
      ) : (
        <Cell isField isEdited={edit.default !== undefined}>
          <CellInput
            aria-label={`Default of column ${name}`}
            placeholder="NULL"
            value={shown.default}
            onChange={({ target }) => change({ default: target.value })}
          />
        </Cell>
      )}
      <Cell isField isEdited={edit.comment !== undefined}>
        <CellInput
          aria-label={`Comment of column ${name}`}
          className="font-sans"
          value={shown.comment}
          onChange={({ target }) => change({ comment: target.value })}
        />
      </Cell>
    </>
  )
}

function ColumnTexts({
  column,
  isDropped,
  withComment,
}: {
  column: CatalogColumn
  isDropped: boolean
  withComment: boolean
}) {
  const { name, type, nullable, generated, comment, primaryKey } = column
  const value = column.default || generated
  return (
    <>
      <Cell title={name}>
        {primaryKey && <PrimaryKeyIcon className="mr-1.5 inline" />}
        <span className={isDropped ? 'line-through' : undefined}>{name}</span>
      </Cell>
      <Cell title={type}>{type}</Cell>
      <Cell>{nullable ? 'YES' : 'NO'}</Cell>
      <Cell title={value || undefined}>{value || <NullText />}</Cell>
      {withComment && (
        <Cell sans title={comment || undefined}>
          {comment}
        </Cell>
      )}
    </>
  )
}

function NewColumnRow({
  column,
  index,
  hasPrimaryKey,
  stage,
}: {
  column: ColumnSpec
  index: number
  hasPrimaryKey: boolean
  stage: (change: EditChange) => void
}) {
  const label = `New column ${index + 1}`
  const { name, type, nullable, default: value, comment, primaryKey = false } = column
  const change = (change: Partial<ColumnSpec>) =>
    stage((edits) => ({
      ...edits,
      addedColumns: edits.addedColumns.with(index, { ...edits.addedColumns[index]!, ...change }),
    }))
  const remove = () =>
    stage((edits) => ({ ...edits, addedColumns: edits.addedColumns.toSpliced(index, 1) }))
  return (
    <Row look="added">
      <Cell sans className="text-right text-11/6 text-success-text">
        new
      </Cell>
      <Cell isField>
        <CellInput
          autoFocus={name === ''}
          aria-label={`${label} name`}
          placeholder="column_name"
          value={name}
          onChange={({ target }) => change({ name: target.value })}
        />
      </Cell>
      <Cell isField>
        <TypeInput
          aria-label={`${label} type`}
          value={type}
          onChange={({ target }) => change({ type: target.value })}
        />
      </Cell>
      <Cell isField>
        <CheckboxInCell
          label={`${label} nullable`}
          checked={nullable && !primaryKey}
          disabled={primaryKey}
          onChange={(nullable) => change({ nullable })}
        />
      </Cell>
      <Cell isField>
        <CellInput
          aria-label={`${label} default`}
          placeholder="NULL"
          value={value ?? ''}
          onChange={({ target }) => change({ default: target.value })}
        />
      </Cell>
      <Cell isField>
        <CellInput
          aria-label={`${label} comment`}
          className="font-sans"
          value={comment ?? ''}
          onChange={({ target }) => change({ comment: target.value })}
        />
      </Cell>
      <Cell sans>
        <ChoiceLabel className="h-full gap-1.5 text-12">
          <Checkbox
            checked={primaryKey}
            disabled={hasPrimaryKey}
            onCheckedChange={(checked) => change({ primaryKey: checked === true })}
          />
          PK
        </ChoiceLabel>
      </Cell>
      <ActionCell>
        <RowButton label={`Remove new column ${index + 1}`} onClick={remove} />
      </ActionCell>
    </Row>
  )
}

function CheckboxInCell({
  label,
  checked,
  disabled = false,
  onChange,
}: {
  label: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}) {
  return (
    <span className="flex h-6 items-center px-2">
      <Checkbox
        aria-label={label}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(state) => onChange(state === true)}
      />
    </span>
  )
}

function PrimaryKeyIcon({ className }: { className: string }) {
  return (
    <KeyRound
      role="img"
      aria-label="primary key"
      className={`size-3 shrink-0 text-fg-3 ${className}`}
    />
  )
}
