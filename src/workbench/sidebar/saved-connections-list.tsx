/*
 * Lists the saved connections by group, with a button to add one. A click on a row connects, and
 * editing and duplicating are offered both by buttons on the row and by a context menu. The list
 * owns the one open menu, while the rows only report the right click. Actions go to the session
 * store or to duplicateConnection and are not awaited here.
 */
import { Copy, Pencil, Plus } from 'lucide-react'
import { useState, type MouseEvent } from 'react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ENGINES, opensFile } from '../../shared/engines/engine-facts'
import { groupConnections } from '../connections/connection-groups'
import { duplicateConnection } from '../connections/duplicate-connection'
import { ENGINE_ICON } from '../connections/engine-look'
import { connectionLabel } from '../store/presentation/connection-label'
import { useMemory } from '../store/ai/memory/use-memory'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { SectionHeading } from '../ui/section-heading'
import { SidebarEmpty } from '../ui/sidebar-empty'
import { sidebarRowClass } from '../ui/sidebar-row-class'
import { SidebarContextMenu, type MenuEntry, type SidebarMenu } from './sidebar-context-menu'

/** What the sidebar shows while no connection is open. */
export function SavedConnectionsList() {
  const connections = useSession((session) => session.savedConnections)
  const openDialog = useSession((session) => session.openDialog)
  // One menu serves the whole list, so opening it on another row replaces the first. Null means
  // closed.
  const [menu, setMenu] = useState<SidebarMenu | null>(null)
  return (
    <>
      <div className="min-h-0 flex-1 overflow-auto px-2 py-1">
        <div className="px-1.5">
          <SectionHeading>Saved connections</SectionHeading>
        </div>
        {connections.length === 0 && <SidebarEmpty title="none yet" />}
        {groupConnections(connections).map(({ group, items }) => (
          <section key={group ?? ''} aria-label={group ?? undefined}>
            {group !== null && (
              <h4 className="px-1.5 pt-2.5 pb-1 text-11/3.5 font-semibold text-fg-2">{group}</h4>
            )}
            {items.map((connection) => (
              <ConnectionRow
                key={connection.id}
                connection={connection}
                onMenu={(event) => {
                  // Keeps the browser's own context menu from opening over this one.
                  event.preventDefault()
                  const { clientX: x, clientY: y } = event
                  // The entries are built for this connection at the moment of the click, so the
                  // menu needs no notion of a selected row.
                  setMenu({ x, y, entries: menuOf(connection) })
                }}
              />
            ))}
          </section>
        ))}
      </div>
      <div className="shrink-0 p-2">
        <Button type="button" size="sm" className="w-full" onClick={() => openDialog()}>
          <Plus /> Add connection
        </Button>
      </div>
      <SidebarContextMenu menu={menu} onClose={() => setMenu(null)} />
    </>
  )
}

function ConnectionRow({
  connection,
  onMenu,
}: {
  connection: ConnectionConfig
  onMenu: (event: MouseEvent) => void
}) {
  // The id is what the store's actions need. The engine picks the icon and the label at the right.
  const { id, engine } = connection
  const presenting = usePresenting()
  // This label goes into the row, the tooltip while presenting and the names of the buttons, so
  // presentation mode has one place to act on.
  const name = connectionLabel(presenting, connection)
  const Icon = ENGINE_ICON[engine]
  // While presenting, the tooltip is made from the label instead of host, port and database. The
  // edit and duplicate buttons lie beside the connect button, not inside it, since HTML allows no
  // nested buttons and a click on them must not connect. They become visible on hover or keyboard
  // focus, when the engine label gives up its place.
  return (
    <div className="group relative" onContextMenu={onMenu}>
      <button
        type="button"
        title={presenting ? `Connect to ${name}` : destination(connection)}
        onClick={() => void useSession.getState().connectSaved(id)}
        className={`${sidebarRowClass(false)}`}
      >
        <Icon />
        <span className="min-w-0 flex-1 truncate">{name}</span>
        <span className="text-12 text-fg-2 group-focus-within:invisible group-hover:invisible">
          {engine === 'postgres' ? 'Postgres' : ENGINES[engine].label}
        </span>
      </button>
      <span className="absolute top-px right-1 flex opacity-0 group-hover:opacity-100 has-focus-visible:opacity-100">
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label={`Edit ${name}`}
          title="Edit (delete inside)"
          onClick={() => edit(id)}
        >
          <Pencil />
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="icon-xs"
          aria-label={`Duplicate ${name}`}
          title="Duplicate"
          onClick={() => void duplicateConnection(connection)}
        >
          <Copy />
        </Button>
      </span>
    </div>
  )
}

/**
 * Edit and Duplicate repeat the row's buttons and call the same functions, so both ways behave
 * alike. The memory entry is offered only here.
 */
function menuOf(connection: ConnectionConfig): MenuEntry[] {
  const { id } = connection
  return [
    {
      type: 'item',
      label: 'Database memory…',
      onSelect: () => useMemory.getState().open(id, connection.name),
    },
    { type: 'item', label: 'Edit', onSelect: () => edit(id) },
    { type: 'item', label: 'Duplicate', onSelect: () => void duplicateConnection(connection) },
  ]
}

/**
 * Makes the tooltip of a row. An engine that opens a file has no host, so its database field
 * stands alone, as in "Open notes.db".
 */
function destination({ engine, host, port, database }: ConnectionConfig): string {
  if (opensFile(engine)) return `Open ${database}`
  // Redis and OpenSearch are shown without a database. PostgreSQL with host db, port 5432 and
  // database shop gives "Connect to db:5432/shop", while Redis at port 6379 gives "Connect to
  // db:6379".
  const hasDatabase = engine !== 'redis' && engine !== 'opensearch'
  return `Connect to ${host}:${port}${hasDatabase ? `/${database}` : ''}`
}

/**
 * Shared by the row's pencil and the context menu. The promise is dropped on purpose with void, so
 * callers learn nothing of the outcome.
 */
function edit(id: string): void {
  void useSession.getState().editConnection(id)
}
