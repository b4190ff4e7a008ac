// Which column of the file goes where, and under which name.

import { useMemo, useRef, type ReactNode } from 'react'
import type { ImportPreviewResult } from '../../../shared/imports/import-job'
import { Checkbox } from '../../ui/checkbox'
import { useRowWindow } from '../../ui/use-row-window'
import { CellInput } from '../inputs/cell-input'
import { CellSelect } from '../inputs/cell-select'
import { PgTypeDatalist, TypeInput } from '../inputs/type-input'
import type { CatalogColumn } from '../read-structure'
import type { ColumnMapping, NewColumn } from './column-mapping'

/**
 * The row window computes with these heights, so they have to agree with the cell classes at the
 * end: h-7 is 28px and h-6.5 is 26px at Tailwind's default spacing and a root size of 16px. If
 * they drift apart, the padding no longer matches the rows and scrolling shows the wrong ones.
 */
const ROW_PX = 28
const HEAD_PX = 26

export interface MappingTableProps {
  preview: ImportPreviewResult
  mapping: ColumnMapping
  writable: readonly CatalogColumn[] // of the existing table
  disabled: boolean
  /**
   * Receives a complete new mapping in which one entry differs. The table keeps no copy, so an
   * edit shows only once the owner passes the mapping back in.
   */
  onChange: (mapping: ColumnMapping) => void
}

/**
 * Shows one row per file column, but renders only those from `start` to `end`; two padding rows
 * take up the height of the rest so that the scrollbar stays true. The kind of mapping decides
 * between a select over existing columns and editable cells for a new one.
 */
export function MappingTable({
  preview,
  mapping,
  writable,
  disabled,
  onChange,
}: MappingTableProps) {
  const { columns: labels } = preview
  const area = useRef<HTMLDivElement>(null)
  const { start, end, topPadPx, bottomPadPx } = useRowWindow(area, labels.length, {
    rowHeightPx: ROW_PX,
    headerPx: HEAD_PX,
  })
  const isNew = mapping.into === 'new'
  // The same list serves the select of every row, so it is rebuilt only when `writable` is a
  // different array.
  const options = useMemo(() => targetOptions(writable), [writable])
  // Turns a target name into the value of its option: with columns id and name, name gives '1'.
  // Both null and a name that is not in `writable` give SKIP.
  const placeOf = (target: string | null) => {
    const place = writable.findIndex(({ name }) => name === target)
    return place < 0 ? SKIP : String(place)
  }
  return (
    <div
      ref={area}
      className="max-h-64 min-h-20 shrink-0 overflow-y-auto rounded-sm border border-line-strong"
    >
      {isNew && <PgTypeDatalist />}
      <fieldset disabled={disabled}>
        <table className="w-full table-fixed border-separate border-spacing-0">
          <thead className="text-left text-12">
            <tr>
              <th className={headCell}>File column</th>
              <th className={headCell}>Sample</th>
              <th className={headCell}>{isNew ? 'New column' : 'Table column'}</th>
              {isNew && <th className={headCell}>Type</th>}
            </tr>
          </thead>
          <tbody>
            <tr style={{ height: topPadPx }} />
            {labels.slice(start, end).map((label, offset) => {
              // The index in the slice is not the index in the file: with `start` at 40, the third
              // rendered row is column 42. Key, sample and mapping all need the latter.
              const at = start + offset
              return (
                <tr key={at}>
                  {mapping.into === 'existing' ? (
                    <>
                      <FileCells label={label} sample={sampleOf(preview, at)} />
                      <td className={bodyCell}>
                        <CellSelect
                          label={`Target for ${label}`}
                          value={placeOf(mapping.targets[at] ?? null)}
                          options={options}
                          onChange={(place) => {
                            // Reverses placeOf. For SKIP, Number gives NaN, the lookup finds
                            // nothing, and the target becomes null.
                            const target = writable[Number(place)]?.name ?? null
                            // `with` copies the array and leaves the old mapping untouched. It
                            // throws a RangeError for an index past the end, so `targets` needs an
                            // entry for each file column; the same holds for `columns` below.
                            onChange({ ...mapping, targets: mapping.targets.with(at, target) })
                          }}
                        />
                      </td>
                    </>
                  ) : (
                    <NewColumnCells
                      label={label}
                      sample={sampleOf(preview, at)}
                      column={mapping.columns[at]!}
                      onChange={(column) =>
                        onChange({ ...mapping, columns: mapping.columns.with(at, column) })
                      }
                    />
                  )}
                </tr>
              )
            })}
            <tr style={{ height: bottomPadPx }} />
          </tbody>
        </table>
      </fieldset>
    </div>
  )
}

/**
 * Shared by both kinds of row. `children` is the slot before the label, which new columns use for
 * their checkbox. The titles give the full text where a cell is truncated.
 */
function FileCells({
  label,
  sample,
  children,
}: {
  label: string
  sample: string
  children?: ReactNode
}) {
  return (
    <>
      <td className={bodyCell}>
        <div className="flex items-center gap-2 px-2">
          {children}
          <span title={label} className="truncate font-mono">
            {label}
          </span>
        </div>
      </td>
      <td title={sample} className={`${bodyCell} truncate px-2 font-mono text-fg-2`}>
        {sample}
      </td>
    </>
  )
}

/**
 * Each edit hands up a copy of the column with one field replaced. Unticking disables the name and
 * type but keeps their values, so ticking again brings them back. A checkbox value other than true
 * counts as unticked.
 */
function NewColumnCells({
  label,
  sample,
  column,
  onChange,
}: {
  label: string
  sample: string
  column: NewColumn
  onChange: (column: NewColumn) => void
}) {
  const { name, type, isImported } = column
  return (
    <>
      <FileCells label={label} sample={sample}>
        <Checkbox
          aria-label={`Import ${label}`}
          checked={isImported}
          onCheckedChange={(checked) => onChange({ ...column, isImported: checked === true })}
        />
      </FileCells>
      <td className={bodyCell}>
        <CellInput
          aria-label={`Name of new column ${label}`}
          disabled={!isImported}
          value={name}
          onChange={({ target }) => onChange({ ...column, name: target.value })}
        />
      </td>
      <td className={bodyCell}>
        <TypeInput
          aria-label={`Type of new column ${label}`}
          disabled={!isImported}
          value={type}
          onChange={({ target }) => onChange({ ...column, type: target.value })}
        />
      </td>
    </>
  )
}

const SKIP = 'skip' // the others are places in the list, since a column may have any name

/**
 * The values are indexes into `writable`, so options and lookups must work from the same array in
 * the same order.
 */
function targetOptions(writable: readonly CatalogColumn[]) {
  return [
    { value: SKIP, content: <span className="opacity-70">— skip —</span> },
    ...writable.map(({ name, type }, place) => ({
      value: String(place),
      content: (
        <span className="font-mono">
          {name} <span className="text-11 opacity-70">{type}</span>
        </span>
      ),
    })),
  ]
}

/**
 * Joins the cells of the first two rows: '1' and null become "1 · NULL". A row that is too short
 * also gives NULL, while an empty string stays empty.
 */
function sampleOf({ rows }: ImportPreviewResult, column: number): string {
  return rows
    .slice(0, 2)
    .map((row) => row[column] ?? 'NULL')
    .join(' · ')
}

/**
 * The head sticks to the top of the scrolling area, so it needs its own background and a z-index
 * to cover the rows that pass beneath it.
 */
const headCell = 'sticky top-0 z-10 h-6.5 border-r border-line-soft bg-raised px-2 font-semibold'
const bodyCell = 'h-7 border-t border-r border-line-soft'
