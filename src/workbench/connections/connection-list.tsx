/*
 * Shows the saved connections as a searchable list, sorted into groups. The search text lives in
 * the list itself, while the connections, the tags and the actions come from the session. Matches
 * are found first and then grouped, and each row reads for itself whether its connection is the
 * one in the editor. The pointer drives both actions of a row: showing it in the form and
 * connecting it.
 */
import { Plus } from 'lucide-react'
import { useState } from 'react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { ENGINES } from '../../shared/engines/engine-facts'
import { connectionLabel } from '../store/presentation/connection-label'
import { pickAndOpenDataFiles } from '../store/data-files/use-data-files'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { SidebarEmpty } from '../ui/sidebar-empty'
import { SidebarSearch } from '../ui/sidebar-search'
import { connectionAddress } from './connection-address'
import { groupConnections } from './connection-groups'
import { ConnectionTile } from './connection-tile'
import { moveRowFocus } from './move-row-focus'
import { connectAndLeave, useConnectionEditor } from './use-connection-editor'

/** The saved connections beside the form. A click shows one in the form, a double click connects it. */
export function ConnectionList() {
  const connections = useSession((session) => session.savedConnections)
  const openDialog = useSession((session) => session.openDialog)
  const [search, setSearch] = useState('')
  // Filtering comes before grouping, so a group without a match loses its heading as well. An
  // empty result is told apart from an empty list below, since the two need different words.
  const found = connections.filter((connection) => matches(connection, search))
  return (
    <nav aria-label="Saved connections" className="flex h-full flex-col">
      <div className="flex h-9 shrink-0 items-center px-2">
        <SidebarSearch value={search} onChange={setSearch} placeholder="Search connections…" />
      </div>
      <div onKeyDown={moveRowFocus} className="min-h-0 flex-1 overflow-auto px-2 py-1">
        {connections.length === 0 && <NothingSaved />}
        {connections.length > 0 && found.length === 0 && (
          <SidebarEmpty title="No connection matches" />
        )}
        {groupConnections(found).map(({ group, items }) => (
          <section key={group ?? ''} aria-label={group ?? undefined}>
            {group !== null && (
              <h2 className="px-2 pt-3 pb-1 text-11/3.5 font-semibold text-fg-2">{group}</h2>
            )}
            {items.map((connection) => (
              <ConnectionRow key={connection.id} connection={connection} />
            ))}
          </section>
        ))}
      </div>
      <div className="shrink-0 border-t border-line p-2">
        <Button type="button" className="w-full" onClick={() => openDialog()}>
          <Plus /> New connection
        </Button>
      </div>
    </nav>
  )
}

/**
 * The second notice offers a way to open a data file directly, for which no connection has to be
 * saved first.
 */
function NothingSaved() {
  return (
    <>
      <SidebarEmpty title="No saved connections yet" hint="The first one appears here." />
      <SidebarEmpty
        title="Only a CSV, Excel, Parquet or JSON file?"
        hint={
          <Button type="button" variant="link" onClick={() => void pickAndOpenDataFiles()}>
            Open data file…
          </Button>
        }
      />
    </>
  )
}

function ConnectionRow({ connection }: { connection: ConnectionConfig }) {
  const { id, engine } = connection
  const tag = useSession((session) => session.settings.connectionTags[id])
  const editConnection = useSession((session) => session.editConnection)
  // Compares ids, so a form that does not stem from a saved connection marks no row.
  const isShown = useConnectionEditor(({ saved }) => saved?.id === id)
  // While presenting, both the name and the address are made with this flag, so a new text in the
  // row should take it into account too.
  const presenting = usePresenting()
  const name = connectionLabel(presenting, connection)
  // A browser sends the click events before the double click, so editConnection has already been
  // called when connectAndLeave starts. For a row that is not shown, aria-current has to be left
  // out instead of being false: the styles ask only whether the attribute is there.
  return (
    <button
      type="button"
      data-row=""
      aria-current={isShown || undefined}
      onClick={() => void editConnection(id)}
      onDoubleClick={() => void connectAndLeave(id)}
      className="group flex h-10 w-full items-center gap-2 rounded-sm px-2 text-left outline-none hover:bg-hover focus-visible:shadow-focus aria-[current]:bg-selection"
    >
      <ConnectionTile engine={engine} tag={tag} />
      <span className="min-w-0 flex-1">
        <span className="block truncate text-13/4.25 group-aria-[current]:font-medium">{name}</span>
        <span className="block truncate font-mono text-11/3.75 text-fg-2">
          {connectionAddress(connection, presenting)}
        </span>
      </span>
    </button>
  )
}

/**
 * Every word must occur somewhere, in any order and in any field, so 'prod shop' finds a
 * connection named shop in the group Prod.
 */
function matches(connection: ConnectionConfig, search: string): boolean {
  const { name, engine, group = '' } = connection
  // The address is the plain one even while presenting, so a search can match a text that the row
  // does not show.
  const text = [name, ENGINES[engine].label, group, connectionAddress(connection, false)].join(' ')
  // An empty search splits into one empty word, which every text includes, so the whole list is
  // shown. Blanks at either end give such empty words too and do no harm.
  const words = search.toLowerCase().split(/\s+/)
  return words.every((word) => text.toLowerCase().includes(word))
}
