import type { AuditEntry, AuditSource } from '../../../shared/audit/audit-log'
import { formatDuration } from '../../base/format-duration'
import { Badge } from '../../ui/badge'
import type { DataTableColumn } from '../../ui/data-table'
import { statementStart, tooltipOf } from './statement-text'

const SOURCE_LABEL: Readonly<Record<AuditSource, string>> = {
  editor: 'Editor',
  'grid-commit': 'Grid commit',
  'safe-run': 'Safe Run',
  structure: 'Structure',
  import: 'Import',
  ai: 'AI suggestion',
  notify: 'NOTIFY',
  health: 'Health',
  mcp: 'MCP tool',
}

const LONGEST_STATEMENT = 400
const UNKNOWN = '–'

const dateTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'short', timeStyle: 'medium' })

/** `names` are those of the saved connections, by id: a renamed one is known by its new name. */
export function auditColumns(
  names: ReadonlyMap<string, string>,
  labelOf: (connection: { name: string }) => string,
): DataTableColumn<AuditEntry>[] {
  const connectionOf = ({ connectionId, connectionName }: AuditEntry) =>
    names.get(connectionId ?? '') ?? (connectionName && labelOf({ name: connectionName }))
  return [
    {
      key: 'time',
      label: 'time',
      width: 178,
      sans: true,
      render: ({ ts }) => <span className="tabular-nums">{dateTime.format(ts)}</span>,
    },
    {
      key: 'conn',
      label: 'connection',
      width: 140,
      sans: true,
      render: connectionOf,
      titleOf: connectionOf,
    },
    { key: 'user', label: 'user', width: 100, render: ({ dbUser }) => dbUser || UNKNOWN },
    {
      key: 'source',
      label: 'source',
      width: 110,
      sans: true,
      render: ({ source }) => SOURCE_LABEL[source] ?? source,
    },
    {
      key: 'outcome',
      label: 'outcome',
      width: 80,
      sans: true,
      render: ({ outcome }) => (
        <Badge tone={outcome === 'ok' ? 'neutral' : 'danger'}>{outcome}</Badge>
      ),
    },
    {
      key: 'rows',
      label: 'rows',
      width: 70,
      align: 'right',
      sans: true,
      render: ({ affectedRows }) => affectedRows?.toLocaleString() ?? UNKNOWN,
    },
    {
      key: 'ms',
      label: 'duration',
      width: 90,
      align: 'right',
      sans: true,
      render: ({ durationMs }) => (durationMs === null ? UNKNOWN : formatDuration(durationMs)),
    },
    {
      key: 'statement',
      label: 'statement',
      render: ({ statement }) => statementStart(statement, LONGEST_STATEMENT),
      titleOf: ({ statement }) => tooltipOf(statement),
    },
  ]
}
