import { ArrowDown, ArrowUp, ArrowUpDown, Trash2, X } from 'lucide-react'
import type { WorkbenchTab } from '../store/session/workbench-tab'
import { Button } from '../ui/button'
import { OptionDetail, SearchList } from '../ui/search-list'
import { changeSort } from '../grid/change-sort'
import type { ToolProps } from './tool-props'
import { cycleSqlSort, cycleTableSort, flipKey, opposite, removeKey } from './sort-keys'
import { shownName, useToolColumns, type ToolColumn } from './tool-columns'
import { ToolPopover } from './tool-popover'

/** Orders the rows: a table's on the server, by several columns; those of a statement where they are. */
export function SortPopover({ tab, result }: ToolProps) {
  const columns = useToolColumns({ tab, result })
  if (columns.length === 0) return null
  const keys = sortKeys(tab, columns)
  return (
    <ToolPopover
      label="Sort"
      title={keys.length > 0 ? `Sort — ${keys.length} active` : 'Sort'}
      icon={<ArrowUpDown />}
      state={keys.length > 0 && keys.length}
      heading={tab.kind === 'table' ? 'Sort' : 'Sort (client-side)'}
      actions={
        keys.length > 0 && (
          <Button
            type="button"
            variant="ghost"
            size="xs"
            onClick={() => changeSort(tab, { tableSort: [], sortColumn: null })}
          >
            <Trash2 /> Clear
          </Button>
        )
      }
    >
      {keys.length > 0 && (
        <ol className="border-b border-line px-2 py-1">
          {keys.map((key, position) => (
            <SortKeyRow key={position} place={`${position + 1}.`} sortKey={key} />
          ))}
        </ol>
      )}
      <SearchList
        label="Search columns"
        placeholder={`Search ${columns.length} columns…`}
        items={columns}
        textOf={({ name, type }) => `${name}\n${type}`}
        search={holding}
        empty="No matching columns"
        hint="Click a column to sort"
        maxHeight={320}
        onChoose={(column) => changeSort(tab, cycled(tab, column))}
      >
        {(column) => (
          <>
            <span className="min-w-0 flex-auto truncate font-medium">{shownName(column)}</span>
            <OptionDetail>{column.type}</OptionDetail>
            <Direction of={keys.find((key) => key.isOn(column))?.direction} />
          </>
        )}
      </SearchList>
    </ToolPopover>
  )
}

interface SortKey {
  readonly name: string
  readonly removeLabel: string
  readonly direction: 'asc' | 'desc'
  readonly isOn: (column: ToolColumn) => boolean
  readonly flip: () => void
  readonly remove: () => void
}

function SortKeyRow({ place, sortKey }: { place: string; sortKey: SortKey }) {
  const { name, removeLabel, direction, flip, remove } = sortKey
  return (
    <li className="flex h-6 items-center gap-1.5 pl-1.5">
      <span className="text-12 text-fg-2 tabular-nums">{place}</span>
      <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
      <Button
        type="button"
        variant="ghost"
        size="icon-xs"
        aria-label={`Flip sort direction (currently ${direction})`}
        title={`Flip to ${opposite(direction)}`}
        onClick={flip}
      >
        <Direction of={direction} />
      </Button>
      <Button
        type="button"
        variant="ghost"
        size="icon-xs"
        aria-label={removeLabel}
        title={removeLabel}
        onClick={remove}
      >
        <X />
      </Button>
    </li>
  )
}

function Direction({ of: direction }: { of: 'asc' | 'desc' | undefined }) {
  if (direction === undefined) return null
  return direction === 'asc' ? <ArrowUp className="size-3" /> : <ArrowDown className="size-3" />
}

function sortKeys(tab: WorkbenchTab, columns: readonly ToolColumn[]): SortKey[] {
  if (tab.kind === 'table') {
    return tab.tableSort.map(({ column, direction }) => ({
      name: column,
      removeLabel: `Remove sort on ${column}`,
      direction,
      isOn: ({ name }) => name === column,
      flip: () => changeSort(tab, { tableSort: flipKey(tab.tableSort, column) }),
      remove: () => changeSort(tab, { tableSort: removeKey(tab.tableSort, column) }),
    }))
  }
  if (!tab.sortColumn) return []
  const { index, direction } = tab.sortColumn
  return [
    {
      name: shownName(columns[index]),
      removeLabel: 'Remove sort',
      direction,
      isOn: (column) => column.index === index,
      flip: () => changeSort(tab, { sortColumn: { index, direction: opposite(direction) } }),
      remove: () => changeSort(tab, { sortColumn: null }),
    },
  ]
}

function cycled({ kind, tableSort, sortColumn }: WorkbenchTab, { name, index }: ToolColumn) {
  return kind === 'table'
    ? { tableSort: cycleTableSort(tableSort, name) }
    : { sortColumn: cycleSqlSort(sortColumn, index) }
}

function holding<Item>(
  items: readonly Item[],
  typed: string,
  textOf: (item: Item) => string,
): Item[] {
  const wanted = typed.trim().toLowerCase()
  return items.filter((item) => textOf(item).toLowerCase().includes(wanted))
}
