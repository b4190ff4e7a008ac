// The clients of a Redis server, each of which can be disconnected.

import { useMemo, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import type { OpenedConnection } from '../../store/session/connection'
import { SAFE_MODE_READ_ONLY_MESSAGE } from '../../store/safe-mode/safe-mode-decision'
import { withoutAddresses } from '../../store/presentation/host-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { effectiveSafeMode } from '../../store/safe-mode/safe-mode-level'
import type { Session } from '../../store/session/session'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import { DataTable, type DataTableColumn } from '../../ui/data-table'
import { FieldError } from '../../ui/field-error'
import { sizeText, timeText } from '../result/figures'
import { tableHeight } from '../result/result-table'
import type { RedisClient } from './checks/clients'
import { killClient } from '../../redis/server/kill-client'

/**
 * The client a dialog asks about, with the connection that was active when its button was clicked.
 * Both are held together so that switching connections while the dialog is open does not send the
 * kill to another server, where the same ID may belong to someone else.
 */
interface Doomed {
  readonly client: RedisClient
  readonly connection: OpenedConnection | null // to the server of the client
}

export interface ClientTableProps {
  clients: readonly RedisClient[]
  onKilled: () => void // also after a failure, which may mean that the list is old
}

/**
 * Disconnecting takes two steps: the button in a row only stores the client in `asked`, which
 * opens the dialog, and confirming there calls `kill`.
 */
export function ClientTable({ clients, onKilled }: ClientTableProps) {
  const refusal = useSession(killRefusal)
  const presenting = usePresenting()
  const shownError = useShownError()
  // Null while no dialog is open.
  const [asked, setAsked] = useState<Doomed | null>(null)
  const [error, setError] = useState<string | null>(null)
  // The active connection is read from the store at the moment of the click, not during rendering,
  // so it need not be among the dependencies and cannot be out of date.
  const columns = useMemo(
    () => [
      ...columnsFor(presenting),
      killColumn(refusal, (client) =>
        setAsked({ client, connection: useSession.getState().activeConfig }),
      ),
    ],
    [presenting, refusal],
  )

  // The dialog drops the promise, so a failure has to be caught here and kept as text for the line
  // above the table. The old error is cleared first, so that it does not stand beside a new
  // attempt.
  async function kill({ client, connection }: Doomed) {
    setError(null)
    try {
      await killClient(client, connection)
    } catch (failure) {
      setError(errorText(failure))
    }
    // Stands after the try block, not inside it, so that the list is read again after a failure
    // too.
    onKilled()
  }

  // The error is drawn outside the check for an empty list, so it stays visible when the list read
  // afterwards has no clients.
  return (
    <>
      {error !== null && <FieldError>{shownError(error)}</FieldError>}
      {clients.length > 0 && (
        <div
          className="flex overflow-hidden rounded-sm border border-line"
          style={{ height: tableHeight(clients.length) }}
        >
          <DataTable
            ariaLabel="Connected clients"
            columns={columns}
            rows={clients}
            rowKey={({ id }) => id}
            rowNumbers={false}
            fixedWidths
            stripeFill={false}
          />
        </div>
      )}
      {asked && (
        <ConfirmDialog
          open
          onOpenChange={() => setAsked(null)}
          title={`Kill client ${asked.client.id}?`}
          description={withoutAddresses(presenting, whatItDoes(asked.client))}
          confirmLabel="Kill client"
          onConfirm={() => void kill(asked)}
        />
      )}
    </>
  )
}

/** Why no client can be disconnected from here; undefined when it is possible. */
function killRefusal({ activeConfig, settings }: Session): string | undefined {
  // The connection's own flag comes first, so its message wins when safe mode forbids writing as
  // well. Without an active connection the level is worked out from the settings with no
  // connection ID.
  if (activeConfig?.readOnly) return 'This connection is read-only'
  const level = effectiveSafeMode(settings, activeConfig?.id)
  return level === 'read-only' ? SAFE_MODE_READ_ONLY_MESSAGE : undefined
}

/**
 * Holds the address as it is; the caller has to pass the text through `withoutAddresses` before
 * showing it. A client without a name is described by its address alone, without empty brackets.
 */
function whatItDoes({ id, address, name }: RedisClient): string {
  const who = name === '' ? address : `${address} (${name})`
  return `CLIENT KILL ID ${id} closes the connection from ${who}. The application may reconnect. If this is Ketrel’s own connection it will reconnect on the next command.`
}

const columnsFor = (presenting: boolean): readonly DataTableColumn<RedisClient>[] => [
  { key: 'id', label: 'ID', width: 70, render: ({ id }) => id },
  {
    key: 'address',
    label: 'Address',
    width: 170,
    render: ({ address }) => withoutAddresses(presenting, address),
    // Must go through the same function as the cell, or the title would give away an address that
    // the cell hides while presenting.
    titleOf: ({ address }) => withoutAddresses(presenting, address),
  },
  {
    key: 'name',
    label: 'Name',
    width: 120,
    render: ({ name }) => name,
    titleOf: ({ name }) => name,
  },
  { key: 'db', label: 'DB', width: 50, render: ({ db }) => db },
  {
    key: 'age',
    label: 'Age',
    width: 80,
    align: 'right',
    // `timeText` takes milliseconds and the server's ages are in seconds: 90 s goes in as 90,000.
    render: ({ ageSeconds }) => timeText(ageSeconds * 1_000),
  },
  {
    key: 'idle',
    label: 'Idle',
    width: 80,
    align: 'right',
    render: ({ idleSeconds }) => timeText(idleSeconds * 1_000),
  },
  { key: 'command', label: 'Last cmd', width: 110, render: ({ command }) => command },
  {
    key: 'output',
    label: 'Output buf',
    width: 100,
    align: 'right',
    render: ({ outputBytes }) => sizeText(outputBytes),
  },
]

/**
 * `refusal` does two jobs: any text disables the buttons and becomes their title, while undefined
 * enables them.
 */
function killColumn(
  refusal: string | undefined,
  onKill: (client: RedisClient) => void,
): DataTableColumn<RedisClient> {
  return {
    key: 'kill',
    label: <span className="sr-only">Actions</span>,
    width: 64,
    sans: true,
    // The visible text is the same in each row, so the label carries the client's ID to tell the
    // buttons apart for screen readers.
    render: (client) => (
      <Button
        type="button"
        size="xs"
        className="h-5"
        aria-label={`Kill client ${client.id}…`}
        title={refusal ?? 'CLIENT KILL'}
        disabled={refusal !== undefined}
        onClick={() => onKill(client)}
      >
        Kill…
      </Button>
    ),
  }
}
