import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { SectionHeading } from '../../ui/section-heading'
import type { Reading } from '../../ui/use-reading'

export interface OverviewListProps<Row> {
  title: string
  reading: Reading<readonly Row[]>
  columns: readonly DataTableColumn<Row>[]
  rowKey: (row: Row) => string
  selected?: Row | undefined
  onSelect?: (row: Row) => void
  empty: string
}

/** One of the lists below each other on the first page of a cluster. */
export function OverviewList<Row>({
  title,
  reading: { data, error },
  columns,
  rowKey,
  selected,
  onSelect,
  empty,
}: OverviewListProps<Row>) {
  const rows = data ?? []
  return (
    <section>
      <SectionHeading
        action={data && <span className="text-12 text-fg-2 tabular-nums">{data.length}</span>}
      >
        {title}
      </SectionHeading>
      <DataTable
        ariaLabel={title}
        columns={columns}
        rows={rows}
        rowKey={rowKey}
        selectedIndex={selected ? rows.indexOf(selected) : null}
        {...(onSelect && { onSelect })}
        stripeFill={false}
        empty={error ?? (data ? empty : 'Loading…')}
        className={OVERVIEW_TABLE}
      />
    </section>
  )
}

/** As high as its rows, until those would take most of the window. */
export const OVERVIEW_TABLE = '-mx-4 max-h-[60vh] border-y border-line'
