// What the window shows while no connection is open: the saved connections and the ways to add one.

import { Bot, Copy, FileSpreadsheet, Pencil, Plus, Settings } from 'lucide-react'
import { useEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ENGINES } from '../../shared/engines/engine-facts'
import { counted } from '../../shared/plural'
import { pendingEditCount } from '../store/edits/edits-by-tab'
import { groupConnections } from './connection-groups'
import { ConnectionMenu, type ConnectionMenuPlace } from './connection-menu'
import { ConnectionProblem } from './connection-problem'
import { ConnectionTile } from './connection-tile'
import { duplicateConnection } from './duplicate-connection'
import { focusFieldOnceShown } from './focus-field'
import { connectionLabel } from '../store/presentation/connection-label'
import { pickAndOpenDataFiles } from '../store/data-files/use-data-files'
import { openSettingsSection } from '../store/open-settings-section'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { Badge } from '../ui/badge'
import { Button } from '../ui/button'
import { takeIdleFocus } from '../ui/focus-work'
import { IconButton } from '../ui/icon-button'
import { Notice } from '../ui/notice'
import { Spinner } from '../ui/spinner'
import { Tag } from '../ui/tag'
import { metaLine } from './meta-line'
import { moveRowFocus } from './move-row-focus'
import { stopConnecting } from './stop-connecting'
import { useShownFailure } from './use-shown-failure'

/** `children` are shown last, below the user's own connections and files. */
export function DisconnectedHome({ children }: { children?: ReactNode }) {
  const connections = useSession((session) => session.savedConnections)
  const openDialog = useSession((session) => session.openDialog)
  const setCanvasMode = useSession((session) => session.setCanvasMode)
  // Stays separate from `tried`: the notice at the bottom depends on the state being an error,
  // while the offered row depends on which connection was tried.
  const failed = useSession((session) => session.connectionState === 'error')
  // The first row is taken from the groups and not from `connections`, so that without a tried
  // connection the focus goes to the row that stands first on screen. A group of null has no
  // heading.
  const groups = groupConnections(connections)
  // Holds the connection together with the pointer position. One menu serves all rows, and null
  // means that it is closed.
  const [menu, setMenu] = useState<ConnectionMenuPlace | null>(null)
  // The connection that gets the focus: after a failed connect that one, so that Enter opens no other.
  const offeredId = useSession(({ tried }) => tried?.id) ?? groups[0]?.items[0]?.id
  return (
    <div className="min-h-0 flex-1 overflow-auto">
      <div className="mx-auto flex w-full max-w-160 flex-col gap-6 px-8 py-10">
        <header className="flex items-start gap-4">
          <div className="flex-1">
            <h1 className="text-20 font-semibold">Connections</h1>
            <p className="mt-1 text-fg-2">Pick a saved connection, or add a new one.</p>
          </div>
          <Button
            type="button"
            variant="ghost"
            className="-mr-3"
            onClick={() => setCanvasMode('settings')}
          >
            <Settings /> Settings
          </Button>
        </header>

        <WaitingEdits />
        {connections.length === 0 ? (
          <DashedBox>
            <p className="text-15 font-medium text-fg-2">No saved connections yet</p>
            <Button type="button" variant="primary" size="lg" onClick={() => openDialog()}>
              Add your first connection
            </Button>
          </DashedBox>
        ) : (
          <div onKeyDown={moveRowFocus} className="-mx-3 flex flex-col gap-1">
            {groups.map(({ group, items }) => (
              <section key={group ?? ''} aria-label={group ?? undefined}>
                {group !== null && (
                  <h2 className="px-3 pt-4 pb-1 text-12 font-semibold text-fg-2">{group}</h2>
                )}
                {items.map((connection) => (
                  <ConnectionRow
                    key={connection.id}
                    connection={connection}
                    isOffered={connection.id === offeredId}
                    onMenu={(event) => {
                      // Keeps the browser's own context menu from opening as well.
                      event.preventDefault()
                      setMenu({ connection, x: event.clientX, y: event.clientY })
                    }}
                  />
                ))}
              </section>
            ))}
            <Button type="button" className="mx-3 mt-3" onClick={() => openDialog()}>
              <Plus /> Add another connection
            </Button>
          </div>
        )}

        <DataFilesBox />
        {children}
        {/* Last, and always in sight: further up it would push another connection under the pointer. */}
        {failed && (
          <div className="sticky bottom-4 rounded-md bg-background shadow-popover">
            <FailedConnect />
          </div>
        )}
      </div>
      <ConnectionMenu menu={menu} onClose={() => setMenu(null)} />
    </div>
  )
}

/**
 * Reminds the user of staged edits whose session was lost. Nothing else shows them before their connection is
 * open again.
 */
function WaitingEdits() {
  // The selector returns a number, so this notice renders again when the count changes and not on
  // every edit of the store.
  const count = useSession(({ pendingEditsByTab }) => pendingEditCount(pendingEditsByTab))
  // One edit that may have been committed is enough to turn the whole notice into a warning,
  // because committing the rest again could apply that edit twice.
  const mayBeSaved = useSession(({ pendingEditsByTab }) =>
    [...pendingEditsByTab.values()].some((edits) => edits.some((edit) => edit.maybeCommitted)),
  )
  // The staged edits belong to the connection that the tabs were opened on. It may not be among
  // the saved ones; the notice then speaks of "their connection".
  const owner = useSession(({ savedConnections, tabsConnectionId }) =>
    savedConnections.find(({ id }) => id === tabsConnectionId),
  )
  const presenting = usePresenting()
  // Has to stay below the hooks, which React needs to run in the same order on every render.
  if (count === 0) return null
  const name = owner ? connectionLabel(presenting, owner) : 'their connection'
  return (
    <Notice tone={mayBeSaved ? 'warning' : 'info'}>
      <strong>{counted(count, 'staged change')} kept.</strong> Connect to {name} again to go on.
      {mayBeSaved &&
        ' A commit was under way when the connection was lost and may have taken effect: check the table before you commit again.'}
    </Notice>
  )
}

/** Explains why a connect failed. The user is back on this screen after it. */
function FailedConnect() {
  const tried = useSession((session) => session.tried)
  // Only a saved connection can be opened in the editor from here. For one that was tried without
  // being saved, `onFocusField` stays undefined.
  const isSaved = useSession(({ savedConnections }) =>
    savedConnections.some(({ id }) => id === tried?.id),
  )
  const error = useSession((session) => session.connectionError)
  const diagnosis = useSession((session) => session.connectionDiagnosis)
  const shown = useShownFailure()
  const editConnection = useSession((session) => session.editConnection)
  // Without a diagnosis there is no field to point at, so the bare error text is shown, or a
  // general sentence when there is not even that.
  if (!diagnosis) {
    return <Notice tone="danger">{shown.text(error ?? 'The connection failed.')}</Notice>
  }
  return (
    <ConnectionProblem
      diagnosis={shown.diagnosis(diagnosis)}
      engine={tried?.engine}
      onFocusField={
        tried && isSaved
          ? (field) => {
              // The focus waits for `editConnection` to resolve, because the form's fields need
              // not be on screen before that. When it rejects, no focus is attempted.
              void editConnection(tried.id).then(() => focusFieldOnceShown(field, tried.engine))
            }
          : undefined
      }
    />
  )
}

/**
 * The row is one large button that connects, with the smaller actions as its siblings, since
 * buttons must not be nested. The actions lie over the right edge, so the large button reserves
 * padding there, and more of it while busy to make room for "Connecting…" and Cancel. Otherwise a
 * long name would run under them.
 */
function ConnectionRow({
  connection,
  isOffered,
  onMenu,
}: {
  connection: ConnectionConfig
  isOffered: boolean
  /**
   * Bound to the whole row, so a right click on one of the small buttons opens the menu too.
   */
  onMenu: (event: MouseEvent) => void
}) {
  const { id, engine } = connection
  const tag = useSession((session) => session.settings.connectionTags[id])
  // Both tests are needed: `tried` still names the connection after a failed attempt, so the id
  // alone would leave the row spinning.
  const isOpening = useSession(
    ({ connectionState, tried }) => connectionState === 'connecting' && tried?.id === id,
  )
  // The click handler lets counts of 0 and 1 through. A press of Enter or Space reports 0 and so
  // still connects, while the second click of a double click reports 2 and is dropped.
  const connectSaved = useSession((session) => session.connectSaved)
  const editConnection = useSession((session) => session.editConnection)
  const presenting = usePresenting()
  const name = connectionLabel(presenting, connection)
  const opener = useRef<HTMLButtonElement>(null)
  // Runs on mount and when `isOffered` changes, not on every render, so a row that is merely drawn
  // again does not reach for the focus. After a failed connect the offer can move to another row,
  // which then asks for it.
  useEffect(() => {
    if (isOffered) takeIdleFocus(opener.current)
  }, [isOffered])
  return (
    <div
      onContextMenu={onMenu}
      className="group relative flex items-center rounded-md hover:bg-hover"
    >
      <button
        ref={opener}
        type="button"
        data-row=""
        aria-busy={isOpening}
        // The second click of a double click would connect once more.
        onClick={({ detail: clicks }) => clicks <= 1 && void connectSaved(id)}
        className="flex h-12 min-w-0 flex-1 items-center gap-3 rounded-md pr-28 pl-3 text-left outline-none focus-visible:shadow-focus aria-busy:pr-44"
      >
        <ConnectionTile engine={engine} tag={tag} />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2">
            <span className="truncate font-medium">{name}</span>
            <Badge>{engine === 'postgres' ? 'Postgres' : ENGINES[engine].label}</Badge>
            {tag && <Tag tag={tag} />}
          </span>
          <span className="block truncate font-mono text-11 text-fg-2">
            {metaLine(connection, presenting)}
          </span>
        </span>
      </button>
      {isOpening ? (
        <span className="absolute right-3 flex items-center gap-1.5 text-12 text-fg-2">
          <Spinner /> Connecting…
          <Button type="button" size="xs" onClick={stopConnecting}>
            Cancel
          </Button>
        </span>
      ) : (
        <span className="absolute right-3 flex gap-1 opacity-0 group-hover:opacity-100 has-focus-visible:opacity-100">
          <IconButton
            label={`Edit ${name}`}
            title="Edit (delete inside)"
            variant="plain"
            onClick={() => void editConnection(id)}
          >
            <Pencil />
          </IconButton>
          <IconButton
            label={`Duplicate ${name}`}
            title="Duplicate"
            variant="plain"
            onClick={() => void duplicateConnection(connection)}
          >
            <Copy />
          </IconButton>
          <IconButton
            label={`Allow AI tools on ${name}`}
            title="Allow AI tools…"
            variant="plain"
            onClick={() => openSettingsSection('mcp')}
          >
            <Bot />
          </IconButton>
        </span>
      )}
    </div>
  )
}

/**
 * Shown whether or not there are saved connections, because a data file needs none. Only the
 * button acts here; the box itself carries no drop handler.
 */
function DataFilesBox() {
  return (
    <section className="flex items-center gap-4 rounded-md border border-dashed border-line-strong px-4 py-3.5">
      <FileSpreadsheet className="size-5 text-fg-2" />
      <div className="min-w-0 flex-1">
        <h2 className="font-semibold">Query a data file</h2>
        <p className="mt-0.5 text-12 text-fg-2">
          Drop a CSV, Excel, Parquet or JSON file here, or open one. DuckDB makes each file (and
          each Excel sheet) a table you can query with SQL.
        </p>
      </div>
      <Button type="button" onClick={() => void pickAndOpenDataFiles()}>
        Open data file…
      </Button>
    </section>
  )
}

/**
 * The frame of the empty state, which takes the place of the list until a first connection is
 * saved.
 */
function DashedBox({ children }: { children: ReactNode }) {
  return (
    <div className="flex flex-col items-center gap-3 rounded-md border border-dashed border-line-strong px-4 py-8">
      {children}
    </div>
  )
}
