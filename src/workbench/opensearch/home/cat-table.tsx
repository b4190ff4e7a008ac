/*
 * Reads a listing, narrows it by the search text, cuts it to ROW_CAP and draws it under a bar with
 * the count and the caller's buttons. Each step is memoized on the one before, so selecting a row
 * filters nothing anew. The selection is kept as a row object and turned into a position at each
 * render.
 */
import { useMemo, useState, type ReactNode } from 'react'
import { plural } from '../../../shared/plural'
import { useColumnMasking } from '../../store/presentation/use-column-masking'
import { DataTable } from '../../ui/data-table'
import { ErrorLine } from '../error-line'
import { useRest } from '../use-rest'
import { catRowsOf, columnsFor, filterRows, type CatRow } from './cat-rows'
import { SectionBar } from './section-bar'

/**
 * Limits the rows handed to the table, not the search or the count, which cover the whole listing.
 */
const ROW_CAP = 2_000

export interface CatTableProps {
  path: string
  /**
   * The singular is made by cutting off the last letter, "shards" to "shard", so the plural must
   * end in a plain s.
   */
  label: string // the noun for the rows, in the plural
  widths: Readonly<Record<string, number>>
  /**
   * Receives undefined while no shown row is selected.
   */
  actions?: (selected: CatRow | undefined) => ReactNode
}

/** Shows what a `_cat` endpoint lists, with a search. */
export function CatTable({ path, label, widths, actions }: CatTableProps) {
  const { data, error, isLoading, reload } = useRest(path, catRowsOf)
  const masked = useColumnMasking(undefined)
  const [filter, setFilter] = useState('')
  const [selected, setSelected] = useState<CatRow>()
  const columns = useMemo(() => columnsFor(data ?? [], widths, masked), [data, widths, masked])
  const found = useMemo(() => filterRows(data ?? [], filter), [data, filter])
  const shown = useMemo(() => found.slice(0, ROW_CAP), [found])
  // Rows are compared by identity. One that is filtered out, beyond the cap or replaced by a new
  // reading gives -1, for which shown[-1] is undefined, so the buttons never act on a row that is
  // not in the table.
  const selectedIndex = selected ? shown.indexOf(selected) : -1
  // An error stands above the table only when earlier rows are still there; without data it takes
  // the place of the empty text.
  return (
    <>
      <SectionBar
        filter={filter}
        onFilter={setFilter}
        isLoading={isLoading}
        onRefresh={() => void reload()}
      >
        <span className="mr-auto min-w-0 truncate text-12 text-fg-2 tabular-nums">
          {found.length.toLocaleString()} {plural(found.length, label.slice(0, -1), label)}
          {found.length > ROW_CAP &&
            ` (first ${ROW_CAP.toLocaleString()} shown — filter to narrow)`}
        </span>
        {actions?.(shown[selectedIndex])}
      </SectionBar>
      <ErrorLine>{data && error}</ErrorLine>
      <DataTable
        ariaLabel={label}
        columns={columns}
        rows={shown}
        rowKey={(_row, position) => position}
        selectedIndex={selectedIndex < 0 ? null : selectedIndex}
        onSelect={setSelected}
        empty={error ?? (data ? `No ${label}` : 'Loading…')}
      />
    </>
  )
}
