import { Pencil, Trash2 } from 'lucide-react'
import { useMemo, type KeyboardEvent, type ReactNode } from 'react'
import type { RedisCell } from '../../../shared/redis/records'
import { useTextMasking } from '../../store/presentation/use-text-masking'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { IconButton } from '../../ui/icon-button'
import { typeableKey } from '../key-label'
import { cellNote, cellStart, cellText } from './cell-text'
import { valueName, type KeyRow, type TableModel } from './key-model'
import { pluralNoun } from './key-texts'
import type { Removal } from './remove-dialog'

const LONGEST_LABEL = 60

export interface CollectionTableProps {
  model: TableModel
  keyName: string
  canWrite: boolean
  selected: number | null
  onSelect: (index: number) => void
  onRemove: (removal: Removal) => void
  onEdit: (row: KeyRow) => void
}

export function CollectionTable(props: CollectionTableProps) {
  const { model, keyName, canWrite, selected, onSelect, onRemove, onEdit } = props
  const nouns = pluralNoun(model.noun)
  const mask = useTextMasking()
  const columns = useMemo(() => {
    // As a whole: half a document could not be read, and so not be masked.
    const textAt = (row: KeyRow, index: number) => {
      const cell = row[index] ?? null
      const text = cellText(cell)
      const shown = mask(valueName(model, row, index), text)
      return shown === text ? cellStart(cell) : cellStart(shown)
    }
    const shown = model.columns.map(({ name, typeName, ...look }, index) => ({
      ...look,
      ...{ key: `${index} ${name}`, label: name, title: `${name} — ${typeName}` },
      render: (row: KeyRow) => <Cell cell={row[index] ?? null} text={textAt(row, index)} />,
      titleOf: (row: KeyRow) => tooltipOf(row[index] ?? null, textAt(row, index)),
    }))
    const actions: DataTableColumn<KeyRow> = {
      ...{ key: 'actions', label: '', width: 56 },
      render: (row) => <RowActions model={model} row={row} onRemove={onRemove} onEdit={onEdit} />,
    }
    return canWrite ? [...shown, actions] : shown
  }, [model, canWrite, onRemove, onEdit, mask])
  function removeSelected({ key, target, currentTarget }: KeyboardEvent<HTMLElement>) {
    const row = selected === null ? undefined : model.rows[selected]
    // Keys typed into a control inside the table are its own.
    if (key !== 'Delete' || !canWrite || !row || target !== currentTarget.firstChild) return
    const removal = removalOf(model, row)
    if (removal) onRemove(removal)
  }

  return (
    <div onKeyDown={removeSelected} className="contents">
      <DataTable
        ariaLabel={`${typeableKey(keyName)} ${nouns}`}
        columns={columns}
        rows={model.rows}
        rowKey={(_, index) => index}
        rowNumbers={model.rowNumbers}
        selectedIndex={selected}
        onSelect={(_, index) => onSelect(index)}
        onActivate={(row) => {
          if (canWrite && model.editable?.(row)) onEdit(row)
        }}
        empty={`No ${nouns}`}
      />
    </div>
  )
}

function Cell({ cell, text }: { cell: RedisCell; text: string }): ReactNode {
  if (cell === null || typeof cell === 'string') return cell && text
  return <span className="text-fg-2">{text}</span>
}

function tooltipOf(cell: RedisCell, text: string): string | undefined {
  if (cell === null) return undefined
  const note = cellNote(cell)
  return text + (note === undefined ? '' : `\n(${note})`)
}

function RowActions({
  model,
  row,
  onRemove,
  onEdit,
}: Pick<CollectionTableProps, 'model' | 'onRemove' | 'onEdit'> & { row: KeyRow }) {
  const label = labelOf(row)
  const removal = removalOf(model, row)
  const isEditable = model.editable?.(row) === true
  return (
    <span
      onDoubleClick={(event) => event.stopPropagation()}
      className="flex justify-end opacity-0 in-[tr:hover]:opacity-100 in-[tr[aria-selected=true]]:opacity-100"
    >
      {model.editable && (
        <RowButton
          label={`Edit ${label}`}
          title={isEditable ? 'Edit' : 'Binary / truncated values cannot be edited as text'}
          disabled={!isEditable}
          onPress={() => onEdit(row)}
        >
          <Pencil />
        </RowButton>
      )}
      <RowButton
        label={`Remove ${label}`}
        title="Remove"
        disabled={removal === undefined}
        onPress={() => removal && onRemove(removal)}
      >
        <Trash2 />
      </RowButton>
    </span>
  )
}

function removalOf(model: TableModel, row: KeyRow): Removal | undefined {
  const op = model.removeOp(row)
  return op && { op, label: labelOf(row) }
}

function labelOf([first = null]: KeyRow): string {
  const name = cellStart(first)
  return name.length > LONGEST_LABEL ? `${name.slice(0, LONGEST_LABEL)}…` : name
}

/** Pressing it does not select the row. With the keyboard, Enter edits the selected row and Delete removes it. */
function RowButton({
  onPress,
  ...button
}: {
  label: string
  title: string
  disabled: boolean
  onPress: () => void
  children: ReactNode
}) {
  return (
    <IconButton
      variant="plain"
      tabIndex={-1}
      {...button}
      onClick={(event) => {
        event.stopPropagation()
        onPress()
      }}
      className="size-5.5 [&_svg]:size-3"
    />
  )
}
