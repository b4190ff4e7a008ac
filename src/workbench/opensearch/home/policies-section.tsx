import { useState } from 'react'
import type { OsIlmPolicy } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { CodeBlock } from '../../ui/code-block'
import type { DataTableColumn } from '../../ui/data-table'
import { useReading } from '../../ui/use-reading'
import { OverviewList } from './overview-list'

/** The rules by which the cluster rolls, moves and deletes indexes by itself. */
export function PoliciesSection() {
  const reading = useReading('policies', () => ipc.os.ilm())
  const [selectedName, setSelectedName] = useState<string>()
  const selected = reading.data?.find(({ name }) => name === selectedName)
  return (
    <>
      <OverviewList
        title="Lifecycle policies"
        reading={reading}
        columns={COLUMNS}
        rowKey={({ name }) => name}
        selected={selected}
        onSelect={({ name }) => setSelectedName(name === selectedName ? undefined : name)}
        empty="No ISM / ILM policies installed"
      />
      {selected && (
        <CodeBlock className="max-h-75 shrink-0 overflow-auto">
          {JSON.stringify(selected.policy, null, 2)}
        </CodeBlock>
      )}
    </>
  )
}

const COLUMNS: readonly DataTableColumn<OsIlmPolicy>[] = [
  {
    key: 'name',
    label: 'Policy',
    width: 260,
    render: ({ name }) => name,
    titleOf: ({ name }) => name,
  },
  {
    ...{ key: 'updated', label: 'Last updated' },
    render: ({ lastUpdated }) => (lastUpdated ? new Date(lastUpdated).toLocaleString() : null),
  },
]
