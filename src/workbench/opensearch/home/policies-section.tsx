/*
 * Reads the lifecycle policies over ipc and lists them in a table, with the JSON of the opened one
 * below it. The selection is held as a name and looked up in the current rows on each render, so
 * the block closes by itself when its policy is gone. Selecting the open policy again closes it.
 */
import { useState } from 'react'
import type { OsIlmPolicy } from '../../../shared/opensearch/records'
import { ipc } from '../../base/ipc'
import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'
import type { DataTableColumn } from '../../ui/data-table'
import { useReading } from '../../ui/use-reading'
import { OverviewSection, PAGE_WIDE } from './overview-section'

/** The rules by which the cluster rolls, moves and deletes indexes by itself. */
export function PoliciesSection({ page }: { page: HTMLElement | null }) {
  const { data, error } = useReading('policies', () => ipc.os.ilm())
  const [selectedName, setSelectedName] = useState<string>()
  const rows = data ?? []
  const selectedIndex = rows.findIndex(({ name }) => name === selectedName)
  // Without a match the index is -1, and reading that position gives undefined, which means no
  // open policy.
  const selected = rows[selectedIndex]
  return (
    <OverviewSection
      title="Lifecycle policies"
      action={data?.length}
      columns={COLUMNS}
      rows={rows}
      page={page}
      rowKey={({ name }) => name}
      selectedIndex={selected ? selectedIndex : null}
      onSelect={({ name }) => setSelectedName(name === selectedName ? undefined : name)}
      empty={error ?? (data ? 'No ISM / ILM policies installed' : 'Loading…')}
    >
      {selected && (
        <div key={selected.name} ref={bringIntoView} className={cn('scroll-my-4 pt-2', PAGE_WIDE)}>
          <CodeBlock className="max-h-75 overflow-auto">
            {JSON.stringify(selected.policy, null, 2)}
          </CodeBlock>
        </div>
      )}
    </OverviewSection>
  )
}

/** Scrolls to an opened policy. The list is at the end of the page, so it would begin out of sight. */
function bringIntoView(block: HTMLElement | null): void {
  // React passes null when the block goes away. The key on the block makes a new element for each
  // policy, so this runs for each one opened, and not on other renders, as the function itself
  // stays the same.
  block?.scrollIntoView({ block: 'nearest' })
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
    key: 'updated',
    label: 'Last updated',
    // Without this test a null would be drawn as a moment in 1970.
    render: ({ lastUpdated }) => (lastUpdated ? new Date(lastUpdated).toLocaleString() : null),
  },
]
