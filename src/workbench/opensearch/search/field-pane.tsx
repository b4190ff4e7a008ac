// The fields of what is searched: which are columns, and which values they have.

import { SlidersHorizontal } from 'lucide-react'
import { useMemo, useRef, useState } from 'react'
import { clamp } from '../../base/clamp'
import { toggled } from '../../base/toggled'
import { useOsStore, useSearchTab } from '../../store/opensearch/use-os-store'
import { enterTree } from '../../ui/enter-tree'
import { IconButton } from '../../ui/icon-button'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Popover, PopoverTrigger } from '../../ui/popover'
import { ResizeHandle } from '../../ui/resize-handle'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import { Spinner } from '../../ui/spinner'
import { Tree, type TreeHandle } from '../../ui/tree'
import { addFilter, toggleColumn } from './change-search'
import { FieldNoteRow, FieldRow, FieldValueRow } from './field-row'
import { fieldRows, filterFields, type FieldListRow } from './field-rows'
import { countField } from './field-stats'
import { leavesOf, shownFields } from './search-tab'

const NARROWEST_PX = 180
const WIDEST_PX = 440

export function FieldPane({ tabId, index }: { tabId: string; index: string }) {
  const state = useSearchTab(tabId)
  const { fieldPaneWidth: width, fieldStats, mapping, mappingError, statsLoads } = state
  const [filter, setFilter] = useState('')
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set())
  const tree = useRef<TreeHandle>(null)
  const leaves = leavesOf(mapping)
  const rows = useMemo(
    () => fieldRows(filterFields(leaves, filter), fieldStats, opened),
    [leaves, filter, fieldStats, opened],
  )
  const shown = new Set(shownFields(state))

  function toggle(path: string): void {
    setOpened(toggled(opened, path))
    if (!opened.has(path)) countField(tabId, path)
  }

  function activate(row: FieldListRow): void {
    if (row.kind === 'field') toggle(row.key)
    else if (row.kind === 'value') addFilter(tabId, row.path, row.value)
  }

  return (
    <>
      <section
        aria-label="Fields"
        style={{ width }}
        className="flex shrink-0 flex-col border-r border-line bg-surface"
      >
        <SidebarSearchRow>
          <SidebarSearch
            value={filter}
            onChange={setFilter}
            placeholder="Filter fields…"
            onKeyDown={(event) => enterTree(event, tree.current, rows.length)}
          />
          <FieldOptions tabId={tabId} />
        </SidebarSearchRow>
        <Tree
          ref={tree}
          label={`Fields of ${index}`}
          rows={rows}
          nameOf={nameOf}
          canExpand={({ kind }) => kind === 'field'}
          setOpen={toggle}
          onActivate={activate}
          renderRow={(row, place) => {
            if (row.kind === 'note') return <FieldNoteRow key={row.key} row={row} place={place} />
            const onActivate = () => {
              place.focus()
              activate(row)
            }
            if (row.kind === 'value') {
              return <FieldValueRow key={row.key} row={row} place={place} onActivate={onActivate} />
            }
            return (
              <FieldRow
                key={row.key}
                row={row}
                place={place}
                onActivate={onActivate}
                isColumn={shown.has(row.key)}
                onToggleColumn={() => toggleColumn(tabId, row.key)}
              />
            )
          }}
        >
          {rows.length === 0 && (
            <NoFields hasMapping={mapping !== null} count={leaves.length} error={mappingError} />
          )}
        </Tree>
        <p className="flex h-9 shrink-0 items-center justify-between border-t border-line px-3 text-12 text-fg-2">
          {shown.size.toLocaleString()} of {leaves.length.toLocaleString()} shown
          {statsLoads > 0 && <Spinner aria-label="Loading stats" />}
        </p>
      </section>
      <ResizeHandle
        label="Resize field list"
        edge="right"
        size={width}
        min={NARROWEST_PX}
        max={WIDEST_PX}
        keyStepPx={20}
        onResize={(size) =>
          useOsStore.getState().patchSearch(tabId, {
            fieldPaneWidth: clamp(Math.round(size), NARROWEST_PX, WIDEST_PX),
          })
        }
        onResizeEnd={() => {}}
      />
    </>
  )
}

function FieldOptions({ tabId }: { tabId: string }) {
  const { mapping } = useSearchTab(tabId)
  const show = (selectedCols: readonly string[] | null) => () =>
    useOsStore.getState().patchSearch(tabId, { selectedCols })
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Field options">
          <SlidersHorizontal />
        </IconButton>
      </PopoverTrigger>
      <MenuContent aria-label="Field options" align="end">
        <MenuItem
          label="Show all columns"
          onClick={show(leavesOf(mapping).map(({ path }) => path))}
        />
        <MenuItem label="Hide all columns" onClick={show([])} />
        <MenuItem label="Reset columns" onClick={show(null)} />
      </MenuContent>
    </Popover>
  )
}

interface NoFieldsProps {
  hasMapping: boolean
  count: number
  error: string | null
}

function NoFields({ hasMapping, count, error }: NoFieldsProps) {
  if (!hasMapping && error !== null) {
    return <p className="px-2 py-3 text-12 wrap-anywhere text-danger-text select-text">{error}</p>
  }
  if (!hasMapping) return <SidebarEmpty title="Loading mapping…" />
  return <SidebarEmpty title={count === 0 ? 'No mapped fields' : 'No matching fields'} />
}

function nameOf(row: FieldListRow): string {
  if (row.kind === 'field') return row.key
  return row.kind === 'value' ? row.value : row.text
}
