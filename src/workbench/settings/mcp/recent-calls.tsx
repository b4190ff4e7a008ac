/*
 * Shows the calls made by AI tools as a table, or a short line when there are none. Connection
 * names pass through the label hook before they reach the columns, so the cell and its tooltip
 * show the same text.
 */
import type { McpActivity } from '../../../shared/mcp/mcp-status'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import { DataTable, type DataTableColumn } from '../../ui/data-table'

/**
 * The Record type requires a word for each outcome, so a new one can't end up as an empty cell.
 */
const outcomes: Record<McpActivity['outcome'], string> = {
  ok: 'Done',
  error: 'Failed',
  denied: 'Refused',
}

const columns: readonly DataTableColumn<McpActivity>[] = [
  {
    key: 'time',
    label: 'Time',
    width: 100,
    sans: true,
    render: ({ ts }) => new Date(ts).toLocaleTimeString(),
  },
  { key: 'client', label: 'Client', width: 120, sans: true, render: ({ client }) => client },
  { key: 'tool', label: 'Tool', width: 136, render: ({ tool }) => tool },
  {
    key: 'connection',
    label: 'Connection',
    sans: true,
    // A call without a connection gets an empty cell, and its tooltip stays undefined.
    render: ({ connectionName = '' }) => connectionName,
    titleOf: ({ connectionName }) => connectionName,
  },
  {
    key: 'outcome',
    label: 'Outcome',
    width: 76,
    sans: true,
    render: ({ outcome }) => outcomes[outcome],
  },
]

/** The newest first. */
export function RecentCalls({ calls }: { calls: readonly McpActivity[] }) {
  // Rows with a connection name are copied with the label in its place, so the calls passed in
  // stay unchanged. The row key adds a number counted from the end, because two calls can share a
  // timestamp. The oldest of 3 calls gets 3 - 2 = 1, and still 4 - 3 = 1 once a newer call is put
  // in front.
  const labelOf = useConnectionLabel()
  if (calls.length === 0) return <p className="pl-34 text-fg-2">Nothing yet.</p>
  return (
    <DataTable
      ariaLabel="Recent calls"
      columns={columns}
      rows={calls.map((call) => ({
        ...call,
        ...(call.connectionName && { connectionName: labelOf({ name: call.connectionName }) }),
      }))}
      rowKey={({ ts }, index) => `${ts} ${calls.length - index}`}
      rowNumbers={false}
      stripeFill={false}
      fixedWidths
      className="max-h-80 rounded-sm border border-line"
    />
  )
}
