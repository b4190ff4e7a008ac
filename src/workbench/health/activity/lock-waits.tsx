// Lists who holds up whom, from the session that everybody waits for down to the last in the queue.

import { useMemo } from 'react'
import { statementLabel } from '../../store/presentation/statement-label'
import { Badge } from '../../ui/badge'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { HEADER_HEIGHT_PX, ROW_HEIGHT_PX } from '../../ui/row-window'
import { redactedLine } from '../statements/redacted-line'
import { ageText } from './age-text'
import { countWaiting, lockTree, type LockGraph, type LockTreeRow } from './lock-graph'
import type { HolderId } from './server-session'
import { StateBadge } from './state-badge'

const ROWS_IN_SIGHT = 6
const DEEPEST_INDENT = 12
const STEP_PX = 12

export interface LockWaitsProps {
  graph: LockGraph
  chain: ReadonlySet<HolderId> // of the selected session
  selected: HolderId | null
  presenting: boolean
  onSelect: (id: HolderId) => void
}

export function LockWaits({ graph, chain, selected, presenting, onSelect }: LockWaitsProps) {
  const rows = useMemo(() => lockTree(graph), [graph])
  const columns = useMemo(() => columnsFor(presenting), [presenting])
  if (rows.length === 0) return null
  const selectedIndex = rows.findIndex(({ node }) => node.id === selected)
  const height = HEADER_HEIGHT_PX + Math.min(rows.length, ROWS_IN_SIGHT) * ROW_HEIGHT_PX
  return (
    <section aria-label="Lock waits" className="shrink-0 border-b border-line">
      <div className="flex h-8 items-center gap-2 px-4">
        <h3 className="font-semibold">Lock waits</h3>
        <Badge tone="warn">{countWaiting(graph)} waiting</Badge>
      </div>
      <div className="flex low:max-h-24.5" style={{ height }}>
        <DataTable
          ariaLabel="Lock waits"
          columns={columns}
          rows={rows}
          rowKey={({ key }) => key}
          rowNumbers={false}
          stripeFill={false}
          fixedWidths
          selectedIndex={selectedIndex < 0 ? null : selectedIndex}
          isLive
          isMarked={({ node }) => chain.has(node.id)}
          onSelect={({ node }) => onSelect(node.id)}
        />
      </div>
    </section>
  )
}

const columnsFor = (presenting: boolean): readonly DataTableColumn<LockTreeRow>[] => [
  {
    key: 'session',
    label: 'Session',
    width: 300,
    sans: true,
    render: ({ node, depth }) => (
      <span style={{ paddingLeft: Math.min(depth, DEEPEST_INDENT) * STEP_PX }}>
        <span className="text-fg-2">{depth === 0 ? 'blocker' : 'waits:'}</span>{' '}
        {typeof node.id === 'number' ? `pid ${node.id}` : node.id}
      </span>
    ),
    titleOf: ({ node }) => String(node.id),
  },
  {
    key: 'user',
    label: 'User',
    width: 110,
    render: ({ node }) => node.session?.user ?? node.prepared?.owner ?? '—',
  },
  {
    key: 'state',
    label: 'State',
    width: 110,
    sans: true,
    render: ({ node }) =>
      node.session ? <StateBadge state={node.session.state} /> : node.prepared ? 'prepared' : '—',
  },
  {
    key: 'since',
    label: 'For',
    width: 76,
    align: 'right',
    render: ({ node: { session, prepared } }) =>
      ageText(prepared?.ageMs ?? session?.stateMs ?? null),
  },
  {
    key: 'query',
    label: 'Query',
    render: ({ node }) => queryText(node, presenting),
    titleOf: ({ node }) => queryText(node, presenting),
  },
]

type Node = LockTreeRow['node']

function queryText({ id, session, prepared }: Node, presenting: boolean): string {
  if (session) return statementLabel(presenting, redactedLine(session.query)) || '—'
  if (prepared) {
    return `Ends only with COMMIT PREPARED or ROLLBACK PREPARED in the database ${prepared.database}.`
  }
  return typeof id === 'number' ? 'not in snapshot' : 'It has just ended.'
}
