// The first page of a cluster: its figures and its indexes, the largest first.

import { useMemo, useState } from 'react'
import type { OsIndex, OsOverview } from '../../../shared/opensearch/records'
import { counted } from '../../../shared/plural'
import { useSession } from '../../store/use-session'
import { Checkbox } from '../../ui/checkbox'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { ChoiceLabel } from '../../ui/label'
import { SectionHeading } from '../../ui/section-heading'
import { StatTile } from '../../ui/stat-tile'
import { formatBytes } from '../../base/format-bytes'
import { capitalise, healthTone } from '../display-texts'
import { isSystemIndex } from '../index-rows'
import { OsBadge } from '../os-badge'
import { AliasesSection } from './aliases-section'
import { clusterTotals } from './cluster-totals'
import { OVERVIEW_TABLE } from './overview-list'
import { PoliciesSection } from './policies-section'

export function OverviewBody({ overview }: { overview: OsOverview }) {
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto bg-background p-4">
      <Tiles overview={overview} />
      <Indices indices={overview.indices} />
      <AliasesSection />
      <PoliciesSection />
    </div>
  )
}

function Tiles({ overview }: { overview: OsOverview }) {
  const { clusterName, distribution, health, version, nodes, indices } = overview
  const totals = useMemo(() => clusterTotals(indices), [indices])
  const system = indices.filter(isSystemIndex).length
  const shards = `${totals.primaries.toLocaleString()} primary · ${totals.replicas.toLocaleString()} replica`
  return (
    <div className="grid shrink-0 grid-cols-[repeat(auto-fit,minmax(max(140px,22%),1fr))] gap-2">
      <StatTile label="Cluster" value={clusterName} hint={capitalise(distribution)} />
      <StatTile label="Health" value={health} />
      <StatTile label="Version" value={version} />
      <StatTile label="Nodes" value={nodes.toLocaleString()} />
      <StatTile
        label="Indices"
        value={indices.length.toLocaleString()}
        {...(system > 0 && { hint: `${system.toLocaleString()} system` })}
      />
      <StatTile
        label="Documents"
        value={totals.docs.toLocaleString()}
        {...(totals.deleted > 0 && { hint: `${totals.deleted.toLocaleString()} deleted` })}
      />
      <StatTile label="Store size" value={formatBytes(totals.bytes)} />
      <StatTile
        label="Shards"
        value={(totals.primaries + totals.replicas).toLocaleString()}
        hint={<span title={shards}>{shards}</span>}
      />
    </div>
  )
}

function Indices({ indices }: { indices: readonly OsIndex[] }) {
  const [showsSystem, setShowsSystem] = useState(false)
  const [selectedName, setSelectedName] = useState<string>()
  const hasSystem = indices.some(isSystemIndex)
  const rows = useMemo(
    () =>
      indices
        .filter((index) => showsSystem || !isSystemIndex(index))
        .sort((a, b) => b.docsCount - a.docsCount),
    [indices, showsSystem],
  )
  const selectedIndex = rows.findIndex(({ index }) => index === selectedName)
  return (
    <section>
      <SectionHeading
        action={
          <span className="flex items-center gap-4 text-12 text-fg-2 tabular-nums">
            {hasSystem && (
              <ChoiceLabel className="text-12">
                <Checkbox
                  checked={showsSystem}
                  onCheckedChange={(checked) => setShowsSystem(checked === true)}
                />
                System indices
              </ChoiceLabel>
            )}
            {counted(rows.length, 'index', 'indices')}
          </span>
        }
      >
        Indices
      </SectionHeading>
      <DataTable
        ariaLabel="Indices"
        columns={COLUMNS}
        rows={rows}
        rowKey={({ index }) => index}
        selectedIndex={selectedIndex < 0 ? null : selectedIndex}
        onSelect={({ index }) => setSelectedName(index)}
        onActivate={({ index }) => useSession.getState().openOsIndex(index)}
        opensOnClick
        fixedWidths
        stripeFill={false}
        empty="No indices"
        className={OVERVIEW_TABLE}
      />
    </section>
  )
}

const COLUMNS: readonly DataTableColumn<OsIndex>[] = [
  {
    ...{ key: 'index', label: 'Index', width: 260 },
    render: ({ index }) => index,
    titleOf: ({ index }) => index,
  },
  {
    ...{ key: 'health', label: 'Health', width: 76, sans: true },
    render: ({ health }) => <OsBadge tone={healthTone(health)}>{health}</OsBadge>,
  },
  { key: 'status', label: 'Status', width: 64, render: ({ status }) => status },
  {
    ...{ key: 'docs', label: 'Docs', width: 112, align: 'right' },
    render: ({ docsCount }) => docsCount.toLocaleString(),
  },
  {
    ...{ key: 'deleted', label: 'Deleted', width: 72, align: 'right' },
    render: ({ docsDeleted }) => docsDeleted.toLocaleString(),
  },
  {
    ...{ key: 'size', label: 'Size', width: 84, align: 'right' },
    render: ({ storeBytes }) => formatBytes(storeBytes),
  },
  {
    ...{ key: 'pri', label: 'Pri', title: 'Primary shards', width: 44, align: 'right' },
    render: ({ primaries }) => primaries,
  },
  {
    ...{ key: 'rep', label: 'Rep', title: 'Replicas', width: 44, align: 'right' },
    render: ({ replicas }) => replicas,
  },
  {
    key: 'uuid',
    label: 'UUID',
    render: ({ uuid }) => uuid,
    titleOf: ({ uuid }) => uuid ?? undefined,
  },
]
