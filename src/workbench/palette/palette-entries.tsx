// Everything that the palette can open or do now.

import { Bookmark, Command, FileCode, Plug, Table2 } from 'lucide-react'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import { engineCaps } from '../../shared/engines/engine-caps'
import { KEYMAP, type BindingId } from '../../shared/keymap/keymap'
import { engineOf } from '../commands/command-available'
import { offersCommand, runCommand } from '../commands/run-command'
import { shortcut } from '../commands/shortcut'
import { visibleTabs } from '../commands/visible-tabs'
import { connectionAddress } from '../connections/connection-address'
import { opensFile } from '../connections/field-element-id'
import { editsOf } from '../edits/edits-by-tab'
import { sidebarSlots } from '../sidebar/sidebar-slots'
import { activeTab } from '../store/patch-tab'
import type { Session } from '../store/session'
import { ACTIONS } from './palette-actions'
import { paletteSources, type PaletteEntry } from './palette-entry'

const ACTION_BOOST = 2
const TAB_BOOST = 1
const CURRENT_SCHEMA_BOOST = 10 // more than a few letters' difference in the length of the name

/**
 * Builds the whole list from the session as it is at the call. The engine decides what joins in:
 * without one there are no tabs, tables or saved queries, and an engine without SQL adds its tabs
 * only. Commands, the entries of `paletteSources` and the saved connections are asked for in every
 * case, so that the user can still connect from here.
 */
export function paletteEntries(session: Session): readonly PaletteEntry[] {
  const engine = engineOf()
  const speaksSql = engine !== undefined && engineCaps(engine).sql
  return [
    ...commandEntries(session),
    ...structureEntries(session),
    ...(engine ? tabEntries(session, speaksSql) : []),
    ...(speaksSql ? [...tableEntries(session), ...savedQueryEntries(session)] : []),
    ...paletteSources.flatMap((source) => source.entries(session)),
    ...session.savedConnections.map((connection) => connectionEntry(session, connection)),
  ]
}

/**
 * An action needs both checks: `offersCommand` for the command itself and `hasWork` for the tab in
 * front. Only an id found in the keymap gets `keys`; for the others the spread of `false` adds no
 * field at all.
 */
function commandEntries(session: Session): PaletteEntry[] {
  return ACTIONS.filter(({ id }) => offersCommand(id) && hasWork(id, session)).map(
    ({ id, label, keywords }) => ({
      ...actionEntry(id, label, keywords, () => runCommand(id)),
      ...(isBinding(id) && { keys: shortcut(id) }),
    }),
  )
}

/** False for what the tab in front gives nothing to do. Its keys may be pressed all the same. */
function hasWork(id: string, session: Session): boolean {
  // There may be no tab in front. Then `isSql` is false and the counts below fall to 0, so each
  // case that asks about the tab answers false. An action without a case of its own is taken to
  // have work, so a new one that depends on the tab needs a case here.
  const tab = activeTab(session)
  const isSql = tab?.kind === 'sql'
  switch (id) {
    case 'runQueryAll':
    case 'safeRun':
    case 'formatSql':
    case 'saveFileAs':
      return isSql
    case 'cancelQuery':
      return tab?.queryRunState === 'running'
    case 'commitEdits':
      // A SQL tab is enough, even with no staged edits; a tab of another kind needs at least one.
      return isSql || editsOf(session.pendingEditsByTab, tab?.id).length > 0
    case 'exportCsv':
    case 'exportJson':
      // Columns count here, not rows: a result with headings and no rows can still be exported.
      return (tab?.queryResult?.columns.length ?? 0) > 0
    default:
      return true
  }
}

/**
 * Narrows the type as well, which is what lets the caller hand the id to `shortcut`.
 */
function isBinding(id: string): id is BindingId {
  return KEYMAP.some((binding) => binding.id === id)
}

function structureEntries({ activeConfig, currentSchema, schema }: Session): PaletteEntry[] {
  const dialogs = sidebarSlots.structureDialogs
  const engine = engineOf()
  // Each of these conditions empties the group: no dialogs registered in the slot, no engine, an
  // engine without a structure editor, or a read-only connection.
  if (!dialogs || !engine || !engineCaps(engine).structureEditor || activeConfig?.readOnly)
    return []
  // The schema is settled when the list is built, not when an entry is chosen. With no current
  // schema and a first loaded schema "sales", all three dialogs open on "sales"; "public" is left
  // for when no schema is loaded.
  const target = currentSchema ?? schema?.schemas[0]?.name ?? 'public'
  const entries: [id: string, label: string, keywords: string, run: () => void][] = [
    [
      'newTable',
      'New table…',
      'create, create table, structure',
      () => dialogs.openCreateTable(target),
    ],
    [
      'newView',
      'New view…',
      'create, create view, materialized',
      () => dialogs.openCreateView(target),
    ],
    [
      'importData',
      'Import into table…',
      'csv, tsv, json, ndjson, sql, load, file',
      () => dialogs.openImport(target, null),
    ],
  ]
  // The separator is a comma with a space, so "create, create table, structure" gives three
  // keywords and "create table" stays whole.
  return entries.map(([id, label, keywords, run]) =>
    actionEntry(id, label, keywords.split(', '), run),
  )
}

/**
 * Shared by commands and structure entries, so their ids must differ from each other too. The
 * prefix only keeps them apart from tabs, tables, saved queries and connections.
 */
function actionEntry(
  id: string,
  label: string,
  keywords: readonly string[],
  run: () => unknown,
): PaletteEntry {
  const icon = <Command />
  return { id: `action:${id}`, group: 'Actions', label, keywords, icon, boost: ACTION_BOOST, run }
}

/** Those that the user can see have the keys with which they are chosen. */
function tabEntries({ tabs, setActiveTab }: Session, speaksSql: boolean): PaletteEntry[] {
  const visible = visibleTabs()
  // With SQL all open tabs are listed, even those outside `visible`. Otherwise only the visible
  // ones are, and one of kind "sql" is called "Overview" instead of its title.
  return (speaksSql ? tabs : visible).map((tab) => {
    const { id, title, kind, tableSchema, tableName } = tab
    const place = visible.indexOf(tab)
    // Counted among the visible tabs, where a hidden one gives -1 and so gets no keys. The third
    // visible tab has place 2, and the 1 that ends the shortcut's text becomes 3. The ninth and
    // later tabs have no keys.
    const hasKeys = place >= 0 && place < 8
    return {
      id: `tab:${id}`,
      group: 'Open tabs',
      label: !speaksSql && kind === 'sql' ? 'Overview' : title,
      icon: <FileCode />,
      boost: TAB_BOOST,
      ...(tableSchema && tableName && { keywords: [`${tableSchema}.${tableName}`] }),
      ...(hasKeys && { keys: shortcut('selectTab').replace(/1$/, String(place + 1)) }),
      run: () => setActiveTab(id),
    }
  })
}

function tableEntries(session: Session): PaletteEntry[] {
  const { schema, currentSchema, activeConfig, openTable } = session
  const hasOneSchema = activeConfig?.engine === 'sqlite'
  const icon = <Table2 />
  // Inside this callback `schema` is the name of the table's schema and hides the loaded schema
  // above. The label may drop that name, but the keywords keep both forms, so "public.users" still
  // leads to the table labelled "users". A row estimate that is null or negative is left out,
  // while 0 is shown.
  return (schema?.tables ?? []).map(({ schema, name, rowCountEstimate: rows }) => {
    const fullName = `${schema}.${name}`
    return {
      id: `table:${fullName}`,
      group: 'Tables',
      label: schema === 'public' || hasOneSchema ? name : fullName,
      keywords: [fullName, name],
      icon,
      ...(schema === currentSchema && { boost: CURRENT_SCHEMA_BOOST }),
      ...(rows !== null && rows >= 0 && { meta: `${formatK(rows)} rows` }),
      run: () => openTable(schema, name, { preview: false }),
    }
  })
}

function savedQueryEntries({ settings, activeConfig, openSavedQuery }: Session): PaletteEntry[] {
  // Saved queries are kept by connection id; a connection with none yields an empty list.
  const saved = settings.savedQueries[activeConfig?.id ?? ''] ?? []
  return saved.map((query) => ({
    id: `saved:${query.id}`,
    group: 'Saved queries',
    label: query.name,
    meta: query.kind === 'table' ? `${query.tableSchema}.${query.tableName}` : 'SQL',
    icon: <Bookmark />,
    run: () => openSavedQuery(query.id),
  }))
}

function connectionEntry(session: Session, connection: ConnectionConfig): PaletteEntry {
  const { id, name, host, database } = connection
  // Both parts are needed: while a connection is still being made its config may be active
  // already, and the entry must not say "connected" yet.
  const isLive = session.connectionState === 'connected' && session.activeConfig?.id === id
  const { presentationMode } = session.settings
  return {
    id: `conn:${id}`,
    group: 'Connections',
    label: name,
    keywords: [host, database],
    meta: isLive ? 'connected' : whereabouts(connection, presentationMode),
    icon: <Plug />,
    // Choosing the live connection does nothing, so its session is not opened anew.
    run: () => !isLive && session.connectSaved(id),
  }
}

/**
 * The order of the checks matters: presentation mode comes first, so that it also covers engines
 * that open a file. For a server, empty parts fall away: "db1", 5432 and "shop" give
 * "db1:5432/shop", without a port "db1/shop", without a database "db1:5432".
 */
function whereabouts(connection: ConnectionConfig, presenting: boolean): string {
  const { engine, host, port, database } = connection
  if (presenting) return connectionAddress(connection, true)
  if (opensFile(engine)) return fileName(database)
  const server = [host, port].filter(Boolean).join(':')
  return database ? `${server}/${database}` : server
}

/**
 * Cuts through the last slash of either kind, as the match is greedy: "C:\data\shop.db" gives
 * "shop.db". A path without a slash comes back unchanged, one that ends in a slash gives an empty
 * text.
 */
export function fileName(path: string): string {
  return path.replace(/^.*[\\/]/s, '')
}

/** A number in a few letters: 2k, 2.5m. */
export function formatK(count: number): string {
  // Thousands are rounded to whole ones, so 1_499 gives "1k" and 1_500 "2k". Millions keep one
  // decimal even when it is zero: 2_000_000 gives "2.0m".
  if (count < 1_000) return String(count)
  if (count < 1_000_000) return `${Math.round(count / 1_000)}k`
  return `${(count / 1_000_000).toFixed(1)}m`
}
