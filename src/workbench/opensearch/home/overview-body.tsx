// The first page of a cluster: its figures and its indexes, the largest first.

import { useEffect, useMemo, useState, type ReactNode } from 'react'
import type { OsIndex, OsOverview } from '../../../shared/opensearch/records'
import { counted } from '../../../shared/plural'
import { useSession } from '../../store/use-session'
import { Checkbox } from '../../ui/checkbox'
import { cn } from '../../ui/cn'
import type { DataTableColumn } from '../../ui/data-table'
import { ChoiceLabel } from '../../ui/label'
import { takeIdleFocus } from '../../ui/focus-work'
import { StatTile } from '../../ui/stat-tile'
import { formatBytes } from '../../base/format-bytes'
import { capitalise, healthTone } from '../display-texts'
import { isSystemIndex } from '../index-rows'
import { OsBadge } from '../os-badge'
import { AliasesSection } from './aliases-section'
import { clusterTotals } from './cluster-totals'
import { OverviewSection, PAGE_WIDE } from './overview-section'
import { PoliciesSection } from './policies-section'

/** One page, which scrolls as a whole. Only the tables may be wider than it. */
export function OverviewBody({ overview }: { overview: OsOverview }) {
  // Kept in state and not in a ref, because the sections need the element as a prop: it is null on
  // the first render, and setting it draws them again with the real one.
  const [page, setPage] = useState<HTMLElement | null>(null)
  // Offers the focus to the first grid on the page. The effect depends on the element alone, so a
  // refresh of the overview does not run it again.
  useEffect(() => takeIdleFocus(page?.querySelector<HTMLElement>('[role="grid"]') ?? null), [page])
  return (
    <div ref={setPage} className="@container min-h-0 flex-1 overflow-auto bg-background">
      <div className="flex w-max min-w-full flex-col gap-4 py-4">
        <Tiles overview={overview} />
        <Indices overview={overview} page={page} />
        <AliasesSection page={page} />
        <PoliciesSection page={page} />
      </div>
    </div>
  )
}

/**
 * The figures have two sources that can be refused separately. A refused health also blanks the
 * node count, and refused indexes remove the tiles of Totals altogether, since sums without the
 * figures would mislead.
 */
function Tiles({ overview }: { overview: OsOverview }) {
  const { clusterName, distribution, health, version, nodes, indices, refusals } = overview
  const system = indices.filter(isSystemIndex).length
  // A refusal may still leave the names, and those can be counted. With a refusal and 12 names the
  // tile shows 12; with a refusal and none it shows a dash and the reason; without a refusal an
  // empty list is a true 0. The two hints of that tile never compete, as a list that is not shown
  // has no system indexes to count.
  const isListed = refusals.indices === undefined || indices.length > 0
  return (
    <div
      className={cn(
        'grid shrink-0 grid-cols-[repeat(auto-fit,minmax(max(140px,22%),1fr))] gap-2',
        PAGE_WIDE,
      )}
    >
      <StatTile label="Cluster" value={clusterName} hint={capitalise(distribution)} />
      <StatTile label="Health" value={health} {...refused(refusals.health)} />
      <StatTile label="Version" value={version} />
      <StatTile
        label="Nodes"
        value={refusals.health === undefined ? nodes.toLocaleString() : '—'}
        {...refused(refusals.health)}
      />
      <StatTile
        label="Indices"
        value={isListed ? indices.length.toLocaleString() : '—'}
        {...(!isListed && refused(refusals.indices))}
        {...(system > 0 && { hint: `${system.toLocaleString()} system` })}
      />
      {refusals.indices === undefined && <Totals indices={indices} />}
    </div>
  )
}

function Totals({ indices }: { indices: readonly OsIndex[] }) {
  const totals = useMemo(() => clusterTotals(indices), [indices])
  // The replicas are already multiplied by the primaries in clusterTotals. A single index with 3
  // primaries and 2 replicas of each reads as 3 primary · 6 replica, and the tile shows 9.
  const shards = `${totals.primaries.toLocaleString()} primary · ${totals.replicas.toLocaleString()} replica`
  return (
    <>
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
    </>
  )
}

/**
 * Gives props to spread into a tile. Without a reason the object is empty and leaves the other
 * props of the tile alone; with one, the short hint carries the full reason in its tooltip.
 */
function refused(reason: string | undefined) {
  return reason === undefined
    ? {}
    : { hint: <span title={reason}>not allowed for this login</span> }
}

/**
 * A refusal shows in one of two places: as the text of the empty table when there are no rows, or
 * as a note below the table when names could still be listed.
 */
function Indices({ overview, page }: { overview: OsOverview; page: HTMLElement | null }) {
  const { indices, refusals } = overview
  const [showsSystem, setShowsSystem] = useState(false)
  // The name and not the row or its position, so the selection survives a refresh and a new sort
  // order.
  const [selectedName, setSelectedName] = useState<string>()
  const hasSystem = indices.some(isSystemIndex)
  // Largest means most documents here, not most bytes. The filter also makes the copy that sort
  // may change in place; without it the array in the session would be reordered.
  const rows = useMemo(
    () =>
      indices
        .filter((index) => showsSystem || !isSystemIndex(index))
        .sort((a, b) => b.docsCount - a.docsCount),
    [indices, showsSystem],
  )
  // Gives -1 when nothing is selected or when the selected system index is hidden, which the table
  // gets as null. The name is kept, so the row is selected again once it is shown.
  const selectedIndex = rows.findIndex(({ index }) => index === selectedName)
  return (
    <OverviewSection
      title="Indices"
      action={
        <span className="flex items-center gap-4">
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
      columns={COLUMNS}
      rows={rows}
      page={page}
      rowKey={({ index }) => index}
      selectedIndex={selectedIndex < 0 ? null : selectedIndex}
      onSelect={({ index }) => setSelectedName(index)}
      onActivate={({ index }) => useSession.getState().openOsIndex(index)}
      opensOnClick
      empty={refusals.indices ?? 'No indices'}
    >
      {refusals.indices !== undefined && rows.length > 0 && (
        <p className={cn('mt-1 text-12 text-fg-2 select-text', PAGE_WIDE)}>
          Names only: {refusals.indices}
        </p>
      )}
    </OverviewSection>
  )
}

/** Draws nothing for an index of which only the name is known. */
function known(render: (index: OsIndex) => ReactNode): (index: OsIndex) => ReactNode {
  // React draws nothing for false, so the cell stays blank instead of showing a figure that the
  // cluster never gave.
  return (index) => !index.isNameOnly && render(index)
}

/**
 * Columns whose value is unknown for a name-only index go through known, or their placeholder
 * figures would look like real ones. A new column with a figure needs the same wrapping.
 */
const COLUMNS: readonly DataTableColumn<OsIndex>[] = [
  {
    key: 'index',
    label: 'Index',
    width: 260,
    render: ({ index }) => index,
    titleOf: ({ index }) => index,
  },
  {
    key: 'health',
    label: 'Health',
    width: 76,
    sans: true,
    render: known(({ health }) => <OsBadge tone={healthTone(health)}>{health}</OsBadge>),
  },
  { key: 'status', label: 'Status', width: 64, render: ({ status }) => status },
  {
    key: 'docs',
    label: 'Docs',
    width: 112,
    align: 'right',
    render: known(({ docsCount }) => docsCount.toLocaleString()),
  },
  {
    key: 'deleted',
    label: 'Deleted',
    width: 72,
    align: 'right',
    render: known(({ docsDeleted }) => docsDeleted.toLocaleString()),
  },
  {
    key: 'size',
    label: 'Size',
    width: 84,
    align: 'right',
    render: known(({ storeBytes }) => formatBytes(storeBytes)),
  },
  {
    key: 'pri',
    label: 'Pri',
    title: 'Primary shards',
    width: 44,
    align: 'right',
    render: known(({ primaries }) => primaries),
  },
  {
    key: 'rep',
    label: 'Rep',
    title: 'Replicas',
    width: 44,
    align: 'right',
    render: known(({ replicas }) => replicas),
  },
  {
    key: 'uuid',
    label: 'UUID',
    minWidth: 190,
    render: ({ uuid }) => uuid,
    // A uuid can be null, while a title is either text or undefined.
    titleOf: ({ uuid }) => uuid ?? undefined,
  },
]
