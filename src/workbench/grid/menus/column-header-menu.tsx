import { ChevronDown } from 'lucide-react'
import { useState } from 'react'
import { EMPTY_MASK_RULES, namesColumn } from '../../../shared/masking/mask-rules'
import { columnsToFreeze } from '../columns-to-freeze'
import type { GridModel } from '../grid-model'
import type { PlacedColumn } from '../visible-columns'
import { setColumnMaskRule } from '../../store/presentation/set-column-mask-rule'
import { changeSort } from '../change-sort'
import { useSession } from '../../store/use-session'
import { newFilterId } from '../../store/tables/filter-draft'
import { openFilterForm } from '../filters/filter-form'
import { defaultOperatorFor } from '../../store/tables/filter-operators'
import { cn } from '../../ui/cn'
import { MenuSeparator } from '../../ui/menu'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'

interface ColumnMenuProps {
  readonly grid: GridModel
  readonly column: PlacedColumn
  readonly onFit: () => void
}

/** Lists what can be done with a column of the grid. */
export function ColumnHeaderMenu(menu: ColumnMenuProps) {
  const [open, setOpen] = useState(false)
  const name = menu.column.col.name || '?column?'
  return (
    // Without this, a click on the menu would also reach the header, which sorts the column.
    <span onClick={(event) => event.stopPropagation()} className="absolute right-1.5 z-1 flex">
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <button
            type="button"
            aria-label={`Options for ${name}`}
            className={cn(
              'flex size-4.5 items-center justify-center rounded-xs bg-surface text-fg-2 opacity-0 outline-none',
              'group-hover:opacity-100 hover:text-fg focus-visible:opacity-100 focus-visible:shadow-focus',
              open && 'text-fg opacity-100',
            )}
          >
            <ChevronDown className="size-3" />
          </button>
        </PopoverTrigger>
        {open && (
          <MenuContent
            aria-label={`${name} options`}
            sideOffset={2}
            onCloseAutoFocus={(event) => {
              event.preventDefault()
              menu.grid.refocus() // unless a form has taken the focus
            }}
          >
            <ColumnEntries {...menu} />
          </MenuContent>
        )}
      </Popover>
    </span>
  )
}

function ColumnEntries({ grid, column, onFit }: ColumnMenuProps) {
  const { tab, columns, masking } = grid
  const { col, originalIndex: index, pinnedAt } = column
  const { name, dataTypeName } = col
  const isTable = tab.kind === 'table'
  const direction = isTable
    ? tab.tableSort.find((key) => key.column === name)?.direction
    : tab.sortColumn?.index === index
      ? tab.sortColumn.direction
      : undefined
  const mask = masking.masked.get(index)
  const hasRule = useSession(({ settings, activeConfig }) => {
    const { sensitive, plain } = settings.maskRules[activeConfig?.id ?? ''] ?? EMPTY_MASK_RULES
    return namesColumn([...sensitive, ...plain], name)
  })
  const { toggleStickyColumn, clearStickyColumns, toggleColumnHidden } = useSession.getState()

  function sort(wanted?: 'asc' | 'desc') {
    changeSort(
      tab,
      isTable
        ? { tableSort: wanted ? [{ column: name, direction: wanted }] : [] }
        : { sortColumn: wanted ? { index, direction: wanted } : null },
    )
  }

  function addFilter() {
    const id = newFilterId()
    openFilterForm(id)
    useSession
      .getState()
      .addFilter({ id, column: name, op: defaultOperatorFor(dataTypeName), value: '' })
  }

  function freezeUpToHere() {
    const names = columns.map((shown) => shown.col.name)
    for (const pinned of columnsToFreeze(names, name, tab.stickyColumns)) toggleStickyColumn(pinned)
  }

  return (
    <>
      <MenuItem label="Sort ascending" checked={direction === 'asc'} onClick={() => sort('asc')} />
      <MenuItem
        label="Sort descending"
        checked={direction === 'desc'}
        onClick={() => sort('desc')}
      />
      {direction && <MenuItem label="Clear sort" onClick={() => sort()} />}
      <MenuSeparator />
      {isTable && <MenuItem label="Filter by this column…" onClick={addFilter} />}
      <MenuItem
        label={pinnedAt === undefined ? 'Pin column' : 'Unpin column'}
        onClick={() => toggleStickyColumn(name)}
      />
      <MenuItem label="Freeze columns up to here" onClick={freezeUpToHere} />
      {tab.stickyColumns.size > 0 && (
        <MenuItem label="Unfreeze all columns" onClick={clearStickyColumns} />
      )}
      <MenuItem label="Auto-fit width" hint="Double-click edge" onClick={onFit} />
      <MenuItem label="Hide column" onClick={() => toggleColumnHidden(name)} />
      <MenuSeparator />
      <MenuItem
        label={mask ? 'Not sensitive: stop masking' : 'Mark as sensitive'}
        hint="this connection"
        onClick={() => setColumnMaskRule(name, mask ? 'plain' : 'sensitive')}
      />
      {(hasRule || mask?.reason === 'rule') && (
        <MenuItem
          label="Reset masking to automatic"
          onClick={() => setColumnMaskRule(name, 'reset')}
        />
      )}
      <MenuSeparator />
      <MenuItem
        label="Copy column name"
        onClick={() => void navigator.clipboard.writeText(name).catch(() => {})}
      />
    </>
  )
}
