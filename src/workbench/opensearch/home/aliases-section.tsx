/*
 * Lists the aliases of the cluster as a section of its home. One reading supplies the rows and
 * their count, and its error or waiting state becomes the text of the empty table.
 */
import type { OsAlias } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import type { DataTableColumn } from '../../ui/data-table'
import { OsBadge } from '../os-badge'
import { useReading } from '../../ui/use-reading'
import { OverviewSection } from './overview-section'

export function AliasesSection({ page }: { page: HTMLElement | null }) {
  const { data, error } = useReading('aliases', () => ipc.os.aliases())
  // An alias can cover several indexes and so fill several rows, hence the key joins both names.
  // Until data arrives the count is undefined rather than 0.
  return (
    <OverviewSection
      title="Aliases"
      action={data?.length}
      columns={COLUMNS}
      rows={data ?? []}
      page={page}
      rowKey={({ alias, index }) => `${alias}-${index}`}
      empty={error ?? (data ? 'No aliases declared' : 'Loading…')}
    />
  )
}

const COLUMNS: readonly DataTableColumn<OsAlias>[] = [
  {
    key: 'alias',
    label: 'Alias',
    width: 220,
    render: ({ alias }) => alias,
    titleOf: ({ alias }) => alias,
  },
  {
    key: 'index',
    label: 'Index',
    width: 220,
    render: ({ index }) => index,
    titleOf: ({ index }) => index,
  },
  {
    key: 'write',
    label: 'Write',
    width: 70,
    sans: true,
    render: ({ isWriteIndex }) => (isWriteIndex ? <OsBadge>Write</OsBadge> : ''),
  },
  {
    key: 'filter',
    label: 'Filter',
    minWidth: 160,
    render: ({ filter }) => filter,
    // An alias without a filter may hold null here, which becomes undefined so that the cell has
    // no title.
    titleOf: ({ filter }) => filter ?? undefined,
  },
]
