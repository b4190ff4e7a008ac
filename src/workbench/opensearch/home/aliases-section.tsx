import type { OsAlias } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import type { DataTableColumn } from '../../ui/data-table'
import { OsBadge } from '../os-badge'
import { useReading } from '../../ui/use-reading'
import { OverviewList } from './overview-list'

export function AliasesSection() {
  const reading = useReading('aliases', () => ipc.os.aliases())
  return (
    <OverviewList
      title="Aliases"
      reading={reading}
      columns={COLUMNS}
      rowKey={({ alias, index }) => `${alias}-${index}`}
      empty="No aliases declared"
    />
  )
}

const COLUMNS: readonly DataTableColumn<OsAlias>[] = [
  {
    ...{ key: 'alias', label: 'Alias', width: 220 },
    render: ({ alias }) => alias,
    titleOf: ({ alias }) => alias,
  },
  {
    ...{ key: 'index', label: 'Index', width: 220 },
    render: ({ index }) => index,
    titleOf: ({ index }) => index,
  },
  {
    ...{ key: 'write', label: 'Write', width: 70, sans: true },
    render: ({ isWriteIndex }) => (isWriteIndex ? <OsBadge>Write</OsBadge> : ''),
  },
  {
    ...{ key: 'filter', label: 'Filter' },
    render: ({ filter }) => filter,
    titleOf: ({ filter }) => filter ?? undefined,
  },
]
