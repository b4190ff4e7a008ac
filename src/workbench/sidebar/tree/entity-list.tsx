// The objects of the connected database: a search, the tree of one schema, and all that can be done with them.

import { Plus } from 'lucide-react'
import { useMemo, useRef, useState, type MouseEvent } from 'react'
import { engineCaps } from '../../../shared/engines/engine-caps'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { defaultSchemaName } from '../../store/tables/default-schema-name'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { enterTree } from '../../ui/enter-tree'
import { IconButton } from '../../ui/icon-button'
import { Loading } from '../../ui/loading'
import { SidebarEmpty } from '../../ui/sidebar-empty'
import { SidebarSearch, SidebarSearchRow } from '../../ui/sidebar-search'
import type { TreeHandle } from '../../ui/tree'
import { DestructiveObjectDialog, type DestructiveRequest } from '../destructive-object-dialog'
import { SidebarContextMenu, type SidebarMenu } from '../sidebar-context-menu'
import { createEntityActions } from './entity-actions'
import { EntityFilterMenu } from './entity-filter-menu'
import { backgroundMenu, creationEntries, menuFor } from './entity-menus'
import { buildEntityRows, schemaKey } from './entity-rows'
import { SchemaTree } from './schema-tree'
import { useStatusNote } from './use-status-note'

/**
 * Which message or tree appears depends on the order of these checks. A loaded schema wins over
 * both loading and error, so during a refresh, or after one that failed, the old tree stays usable
 * and StatusLine reports the failure below it. The full error with its Retry button is thus
 * reached just when there is no schema to show at all.
 */
export function EntityList() {
  const isConnected = useSession((session) => session.activeConfig !== null)
  const schema = useSession((session) => session.schema)
  const isLoading = useSession((session) => session.schemaLoading)
  const error = useSession((session) => session.schemaError)
  const shownError = useShownError()
  if (!isConnected) return <SidebarEmpty title="connect to browse the schema" />
  if (schema) return <SchemaBrowser schema={schema} />
  if (isLoading) return <Loading>loading…</Loading>
  if (error === null) return <SidebarEmpty title="no schema" />
  return (
    <div className="flex flex-col items-center gap-2 px-4 py-6 text-center">
      <p className="font-medium">Could not load the schema</p>
      <p className="text-12 wrap-anywhere text-fg-2 select-text">{shownError(error)}</p>
      <Button type="button" size="sm" onClick={() => void useSession.getState().refreshSchema()}>
        Retry
      </Button>
    </div>
  )
}

/**
 * A constant, so that the selector of favoriteNames returns the same array each time when nothing
 * is stored for the connection. A fresh [] would be a new reference on every call, which counts as
 * a change and would make the memo of the rows useless.
 */
const NO_FAVORITES: string[] = []
const MANY_TABLES = 200 // then one looks for a schema first, and they start closed

function SchemaBrowser({ schema }: { schema: SchemaInfo }) {
  // An empty default means that the tree has no single schema, and then it wins even over a
  // currentSchema. Otherwise the user's choice comes before the default. The result may also be
  // undefined, for which the rows below stay empty.
  const schemaName = useSession(({ currentSchema, activeConfig }) => {
    const usual = defaultSchemaName(schema, activeConfig)
    return usual === '' ? '' : (currentSchema ?? usual)
  })
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const kinds = useSession((session) => session.entityFilter)
  const favoriteNames = useSession(
    ({ activeConfig, settings }) =>
      (activeConfig && settings.favoriteTables[activeConfig.id]) ?? NO_FAVORITES,
  )
  const [search, setSearch] = useState('')
  // All schemas are listed for data files and for servers where no database was chosen, which have no schema
  // switcher, and while searching, since the user may not know in which schema a table is.
  const listsAll = useSession(({ activeConfig }) => {
    // The fallback to {} lets this destructure while activeConfig is null; engine and database are
    // then undefined.
    const { engine, database } = activeConfig ?? {}
    if (engine === 'duckdb') return true
    if (engineCaps(engine).schemaSwitcher) return false
    return database === '' || (engine === 'clickhouse' && database === 'default') // the form's proposal
  })
  const withOtherSchemas = listsAll || search.trim() !== ''
  // The initial value is computed once, when the browser mounts, so a later refresh of the schema
  // keeps what the user opened or closed. With 200 tables each schema starts open, with 201 none
  // does. The sections of functions and the like, and the partitions of a table, have other keys
  // and start closed in both cases.
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(() => {
    const opened = schema.tables.length > MANY_TABLES ? [] : schema.schemas
    return new Set(opened.map(({ name }) => schemaKey(name)))
  })
  const [menu, setMenu] = useState<SidebarMenu | null>(null)
  const [request, setRequest] = useState<DestructiveRequest | null>(null)
  const [note, tell] = useStatusNote()
  const tree = useRef<TreeHandle>(null)
  // The actions report through tell and ask through setRequest, which opens the dialog at the end
  // of this component. The memo keeps one object for as long as tell stays the same.
  const actions = useMemo(() => createEntityActions({ tell, confirm: setRequest }), [tell])
  // Favourites become a Set here, inside the memo, since a Set made during each render would be a
  // new dependency each time.
  const rows = useMemo(() => {
    if (schemaName === undefined) return []
    const favorites = new Set(favoriteNames)
    const shown = { schemaName, kinds, search, favorites, expanded, withOtherSchemas }
    return buildEntityRows(schema, shown)
  }, [schema, schemaName, kinds, search, favoriteNames, expanded, withOtherSchemas])
  // Replaces just undefined. An empty name passes through, and backgroundMenu takes it as the sign
  // to offer no diagram.
  const creationSchema = schemaName ?? 'public'
  // Asks for the entries merely to see whether there are some, so the button and the menu it opens
  // follow the same condition.
  const canCreate = creationEntries(creationSchema).length > 0

  function setOpen(key: string, isOpen: boolean): void {
    // Works on the latest set rather than the one of this render, so two changes in a row both
    // count. It must be a copy: React compares by reference, and the rows are memoised on this
    // set, so changing it in place would show nothing.
    setExpanded((before) => {
      const after = new Set(before)
      if (isOpen) after.add(key)
      else after.delete(key)
      return after
    })
  }

  function openCreationMenu({ currentTarget }: MouseEvent): void {
    // Places the menu 2 pixels below the button, flush with its left edge, in coordinates of the
    // viewport. The entries are made at the click, so they reflect whether the connection is
    // read-only at that moment.
    const { left, bottom } = currentTarget.getBoundingClientRect()
    setMenu({ x: left, y: bottom + 2, entries: creationEntries(creationSchema) })
  }

  return (
    <>
      <SidebarSearchRow>
        <SidebarSearch
          value={search}
          onChange={setSearch}
          placeholder="Search for item…"
          ariaLabel="Search tables"
          onKeyDown={(event) => enterTree(event, tree.current, rows.length)}
        />
        {canCreate && (
          <IconButton
            variant="plain"
            label="New table, view or import"
            {...(isReadOnly && { title: 'Read-only connection' })}
            disabled={isReadOnly}
            onClick={openCreationMenu}
          >
            <Plus />
          </IconButton>
        )}
        <EntityFilterMenu kinds={kinds} onToggle={useSession.getState().toggleEntityFilter} />
      </SidebarSearchRow>
      <SchemaTree
        key={`${schemaName} ${search}`} // the next list begins at its top
        ref={tree}
        label={schemaName ? `Tables in ${schemaName}` : 'Tables'}
        rows={rows}
        actions={actions}
        setOpen={setOpen}
        onMenu={({ row, ...place }) =>
          setMenu({
            ...place,
            entries: row
              ? menuFor(row, actions, (key) => setOpen(key, !expanded.has(key)))
              : backgroundMenu(creationSchema),
          })
        }
      >
        {rows.length === 0 && (
          <SidebarEmpty title={search.trim() ? `no entities match "${search}"` : 'empty'} />
        )}
      </SchemaTree>
      <StatusLine note={note} />
      <SidebarContextMenu menu={menu} onClose={() => setMenu(null)} />
      <DestructiveObjectDialog
        request={request}
        onCancel={() => setRequest(null)}
        onConfirm={(statement) => {
          // The request is null while nothing is being asked, so this check also satisfies the
          // type. The second argument describes the write: verb "Drop" and target "public.orders"
          // give "drop public.orders".
          if (request)
            actions.runWrite(statement, `${request.verb.toLowerCase()} ${request.target}`)
        }}
      />
    </>
  )
}

/** Shows the outcome of the last action, or that the tree could not be refreshed. */
function StatusLine({ note }: { note: { text: string; error: boolean } | null }) {
  const refreshError = useSession((session) => session.schemaError)
  // The note of an action comes before a failed refresh, which shows again as soon as the note is
  // gone.
  const text = note?.text ?? (refreshError === null ? '' : `Refresh failed: ${refreshError}`)
  // Without a note the only text possible is the failed refresh, hence true as the fallback. When
  // that is absent too, the line is empty and its colour does not matter.
  const isError = note?.error ?? true
  return (
    <p
      role="status"
      title={text || undefined}
      className={cn(
        'shrink-0 truncate px-3.5 text-12/6 empty:h-0', // stays, so that a screen reader hears it change
        isError ? 'text-danger-text' : 'text-fg-2',
      )}
    >
      {text}
    </p>
  )
}
