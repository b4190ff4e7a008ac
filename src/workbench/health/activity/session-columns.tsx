/*
 * Builds the column list for a table of server sessions. Each column draws its cell from one
 * session, and most also give a fuller tooltip through titleOf. Addresses and statements pass
 * through the label helpers with the presenting flag, in the tooltip as well as in the cell, so a
 * new column that shows either must do the same.
 */
import { redactSqlSecrets } from '../../../shared/redaction/redact-error-text'
import { hostLabel } from '../../store/presentation/host-label'
import { statementLabel } from '../../store/presentation/statement-label'
import { Badge } from '../../ui/badge'
import type { DataTableColumn } from '../../ui/data-table'
import { redactedLine } from '../statements/redacted-line'
import { ageText } from './age-text'
import type { ServerSession } from './server-session'
import { StateBadge } from './state-badge'

type Column = DataTableColumn<ServerSession>

/** The query takes the room that the others leave. An audience learns nobody's address or statement. */
export function sessionColumns(isWide: boolean, presenting: boolean): readonly Column[] {
  // A missing address is returned as it is, so hostLabel gets only a real one.
  const from = ({ address }: ServerSession) => address && hostLabel(presenting, address)
  const textColumn = (
    key: string,
    label: string,
    width: number,
    textOf: (session: ServerSession) => string,
  ): Column => ({
    key,
    label,
    width: isWide ? width * 1.5 : width,
    // Empty text becomes a dash in the cell, but the tooltip keeps the empty text.
    render: (session) => textOf(session) || '—',
    titleOf: textOf,
  })
  return [
    {
      key: 'pid',
      label: 'PID',
      width: isWide ? 112 : 70,
      render: ({ pid, isCurrent }) => (
        <>
          {pid} {isCurrent && <Badge>this</Badge>}
        </>
      ),
    },
    {
      key: 'state',
      label: 'State',
      width: 90,
      sans: true,
      render: ({ state }) => <StateBadge state={state} />,
    },
    textColumn('user', 'User', 76, ({ user }) => user ?? ''),
    textColumn('database', 'Database', 76, ({ database }) => database ?? ''),
    {
      ...textColumn('client', 'Client', 76, (session) => session.application || from(session)),
      // The cell shows the application or else the address; the tooltip joins whichever of the two
      // exist.
      titleOf: (session) => [session.application, from(session)].filter(Boolean).join(' · '),
    },
    textColumn('wait', 'Wait', 94, ({ waitsFor }) => waitsFor),
    textColumn('blocked', 'Blocked by', 88, ({ blockedBy }) => blockedBy.join(', ')),
    {
      key: 'age',
      label: 'Age',
      width: 72,
      align: 'right',
      render: ({ durationMs }) => ageText(durationMs),
    },
    {
      key: 'query',
      label: 'Query',
      // Secrets are redacted before the label is made, so they are gone even when not presenting.
      render: ({ query }) => statementLabel(presenting, redactedLine(query)) || '—',
      titleOf: ({ query }) => statementLabel(presenting, redactSqlSecrets(query)),
    },
  ]
}
