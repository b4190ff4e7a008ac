import { Pencil, Trash2 } from 'lucide-react'
import { useMemo, useState, type KeyboardEvent, type ReactNode } from 'react'
import type { RedisCell } from '../../../shared/redis/records'
import { RevealButton } from '../../grid/reveal-button'
import { cn } from '../../ui/cn'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { IconButton } from '../../ui/icon-button'
import { Notice } from '../../ui/notice'
import { typeableKey } from '../key-label'
import { cellNote, cellStart, cellText } from './cell-text'
import { valueName, type KeyRow, type TableModel } from './key-model'
import { pluralNoun } from './key-texts'
import type { Removal } from './remove-dialog'
import type { KeyMasking } from './use-key-masking'

const LONGEST_LABEL = 60
const REST_PX = 160 // at least, of a column that takes the rest

export interface CollectionTableProps {
  asked: unknown // the order and the filter that the user has chosen
  isPartial: boolean // a search was stopped, or has more to look through
  model: TableModel
  keyName: string
  masking: KeyMasking
  canWrite: boolean
  selected: number | null
  onSelect: (index: number) => void
  onRemove: (removal: Removal) => void
  onEdit: (row: KeyRow) => void
}

export function CollectionTable(props: CollectionTableProps) {
  const { model, keyName, masking, canWrite, selected, onSelect, onRemove, onEdit } = props
  const { asked, isPartial } = props
  const nouns = pluralNoun(model.noun)
  const [refused, setRefused] = useState<number | null>(null) // the row whose edit was refused
  const shownAt = useMemo(() => shownCells(model, masking), [model, masking])
  const columns = useMemo(() => {
    const shown = model.columns.map(({ name, typeName, ...look }, column) => ({
      minWidth: REST_PX,
      ...look,
      key: `${column} ${name}`,
      label: name,
      title: `${name} — ${typeName}`,
      render: (row: KeyRow, index: number) => {
        const cell = row[column] ?? null
        const { text, isMasked } = shownAt(index, column)
        if (cell === null) return null // the table has a mark for it
        const isPlain = typeof cell === 'string'
        if (!isMasked) return isPlain ? text : <span className="text-fg-2">{text}</span>
        return (
          <span className={cn('relative -mr-1 block truncate pr-7', !isPlain && 'text-fg-2')}>
            {text}
            <RevealButton column={name} onReveal={() => masking.reveal(index, column)} />
          </span>
        )
      },
      titleOf: (row: KeyRow, index: number) =>
        tooltipOf(row[column] ?? null, shownAt(index, column).text),
    }))
    const actions: DataTableColumn<KeyRow> = {
      key: 'actions',
      label: '',
      width: 56,
      render: (row, index) => (
        <RowActions
          removal={removalOf(model, shownAt, index)}
          label={labelOf(shownAt, index)}
          {...(model.editable && { editRefusal: editRefusal(model, shownAt, index) })}
          onRemove={onRemove}
          onEdit={() => onEdit(row)}
        />
      ),
    }
    return canWrite ? [...shown, actions] : shown
  }, [model, canWrite, onRemove, onEdit, masking, shownAt])

  function removeSelected({ key, target, currentTarget }: KeyboardEvent<HTMLElement>) {
    // Keys typed into a control inside the table belong to that control.
    if (key !== 'Delete' || !canWrite || selected === null) return
    if (target !== currentTarget.lastChild) return
    const removal = removalOf(model, shownAt, selected)
    if (removal) onRemove(removal)
  }

  function edit(row: KeyRow, index: number) {
    if (!canWrite || !model.editable) return
    const refusal = editRefusal(model, shownAt, index)
    if (refusal === null) onEdit(row)
    setRefused(refusal === MASKED ? index : null)
  }

  return (
    <div onKeyDown={removeSelected} className="contents">
      {refused !== null && editRefusal(model, shownAt, refused) === MASKED && (
        <Notice onDismiss={() => setRefused(null)} className="m-2">
          {MASKED}
        </Notice>
      )}
      <DataTable
        ariaLabel={`${typeableKey(keyName)} ${nouns}`}
        columns={columns}
        rows={model.rows}
        rowKey={(row, index) => `${index} ${nameOf(model, row)}`}
        asked={asked}
        rowNumbers={model.rowNumbers}
        fixedWidths
        selectedIndex={selected}
        onSelect={(_, index) => onSelect(index)}
        onActivate={edit}
        empty={isPartial ? `No matching ${nouns} yet` : `No ${nouns}`}
      />
    </div>
  )
}

/** The element's own name; a list has only values. */
function nameOf({ noun }: TableModel, [first = null, second = null]: KeyRow): string {
  return cellStart(noun === 'element' ? second : first)
}

function tooltipOf(cell: RedisCell, text: string): string | undefined {
  if (cell === null) return undefined
  const note = cellNote(cell)
  return text + (note === undefined ? '' : `\n(${note})`)
}

const MASKED =
  'This row is masked in presentation mode. Click its eye icon to reveal the value, then edit it.'

/** Why a row cannot be edited; null when it can. */
function editRefusal(model: TableModel, shownAt: ShownAt, index: number): string | null {
  const row = model.rows[index]
  if (!row || !model.editable?.(row)) return 'Binary / truncated values cannot be edited as text'
  const isMasked = row.some((_, column) => shownAt(index, column).isMasked)
  return isMasked ? MASKED : null
}

function RowActions({
  label,
  removal,
  editRefusal,
  onRemove,
  onEdit,
}: {
  label: string
  removal: Removal | undefined
  editRefusal?: string | null // undefined where elements cannot be changed
  onRemove: (removal: Removal) => void
  onEdit: () => void
}) {
  return (
    <span
      onDoubleClick={(event) => event.stopPropagation()}
      className="flex justify-end opacity-0 in-[tr:hover]:opacity-100 in-[tr[aria-selected=true]]:opacity-100"
    >
      {editRefusal !== undefined && (
        <RowButton
          label={`Edit ${label}`}
          title={editRefusal ?? 'Edit'}
          disabled={editRefusal !== null}
          onPress={onEdit}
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

/** What the server counts and measures is nobody's secret, though an entry's id looks like a telephone number. */
const SERVER_TYPES = new Set(['list index', 'score', 'stream entry id', 'entry time'])

interface ShownCell {
  readonly text: string
  readonly isMasked: boolean
}
type ShownAt = (index: number, column: number) => ShownCell

/** The beginning of each cell, as far as an audience may see it. */
function shownCells(model: TableModel, masking: KeyMasking): ShownAt {
  const known = new Map<string, ShownCell>() // a cell may be a long document
  return (index, column) => {
    const place = `${index}:${column}`
    const before = known.get(place)
    if (before) return before
    const row = model.rows[index] ?? []
    const cell = row[column] ?? null
    // Masked as a whole: half a document could not be read.
    const text = cellText(cell)
    const isOfServer = SERVER_TYPES.has(model.columns[column]?.typeName ?? '')
    const shown = isOfServer
      ? text
      : masking.show(index, column, valueName(model, row, column), text)
    const isMasked = shown !== text
    const now = { text: cellStart(isMasked ? shown : cell), isMasked }
    known.set(place, now)
    return now
  }
}

function removalOf(model: TableModel, shownAt: ShownAt, index: number): Removal | undefined {
  const row = model.rows[index]
  const op = row && model.removeOp(row)
  // The index of a list's element says little, and soon belongs to another one.
  const column = op?.kind === 'listRem' ? 1 : 0
  return op && { op, index, label: labelOf(shownAt, index, column) }
}

function labelOf(shownAt: ShownAt, index: number, column = 0): string {
  const name = shownAt(index, column).text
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
