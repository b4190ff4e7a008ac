// Everything that the palette can open or do now.

import { Bookmark, Boxes, Command, FileCode, KeyRound, Plug, Table2 } from 'lucide-react'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { engineCaps } from '../../../shared/engines/engine-caps'
import { opensFile } from '../../../shared/engines/engine-facts'
import { KEYMAP, type BindingId } from '../../../shared/keymap/keymap'
import type { OsOverview } from '../../../shared/opensearch/records'
import { plural } from '../../../shared/plural'
import type { RedisScanResult } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import { engineOf } from '../../commands/command-available'
import { chooseCommand } from '../../commands/choose-command'
import { offersCommand } from '../../commands/run-command'
import { shortcut } from '../../ui/shortcut'
import { visibleTabs } from '../../commands/visible-tabs'
import { connectionAddress } from '../../connections/connection-address'
import { connectAndLeave } from '../../connections/use-connection-editor'
import { connectionLabel } from '../../store/presentation/connection-label'
import type { Session } from '../../store/session/session'
import { ACTIONS } from './palette-actions'
import type { PaletteEntry } from './palette-entry'

/**
 * Added to the score of a match, so between otherwise equal matches an action comes before a tab,
 * and a tab before entries that have no boost.
 */
const ACTION_BOOST = 2
const ACTION_ICON = <Command />
const TAB_BOOST = 1
const MOST_REDIS_KEYS = 5_000

/**
 * Without an engine, only commands and connections remain. The engine and the visible tabs are not
 * taken from the argument, so pass the store's current state and not an older one.
 */
export function paletteEntries(session: Session): readonly PaletteEntry[] {
  const engine = engineOf()
  const speaksSql = engine !== undefined && engineCaps(engine).sql
  return commandEntries().concat(
    engine ? tabEntries(session, speaksSql) : [],
    speaksSql ? tableEntries(session) : [],
    speaksSql ? savedQueryEntries(session) : [],
    engine === 'redis' ? keyEntries(session) : [],
    engine === 'opensearch' ? indexEntries(session) : [],
    session.savedConnections.map((connection) => connectionEntry(session, connection)),
  )
}

function commandEntries(): PaletteEntry[] {
  // Filtering keeps the order of ACTIONS. Keys are added only for ids found in the keymap; the
  // other commands have no such field.
  return ACTIONS.filter(({ id }) => offersCommand(id)).map(({ id, label, keywords }) => ({
    ...actionEntry(id, label, keywords, () => chooseCommand(id)),
    ...(isBinding(id) && { keys: shortcut(id) }),
  }))
}

function isBinding(id: string): id is BindingId {
  return KEYMAP.some((binding) => binding.id === id)
}

function actionEntry(
  id: string,
  label: string,
  keywords: readonly string[],
  run: () => unknown,
): PaletteEntry {
  return {
    id: `action:${id}`,
    group: 'Actions',
    label,
    keywords,
    icon: ACTION_ICON,
    boost: ACTION_BOOST,
    run,
  }
}

/** Tabs that are in sight also show the keys that select them. */
function tabEntries({ tabs, setActiveTab }: Session, speaksSql: boolean): PaletteEntry[] {
  const visible = visibleTabs()
  return (speaksSql ? tabs : visible).map((tab) => {
    const { id, title, kind, tableSchema, tableName } = tab
    // Compares by identity, so visibleTabs has to return the very objects that are in the session.
    // A tab out of sight gives −1 and gets no keys; neither do those after the eighth. The final 1
    // of the shortcut is replaced by the place plus one: place 2 turns "Ctrl+1" into "Ctrl+3".
    const place = visible.indexOf(tab)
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

// Kept from one opening to the next, since there may be thousands of tables.
const entriesOfTables = new WeakMap<SchemaInfo['tables'], readonly PaletteEntry[]>()

/** The tables of the chosen schema come first: thousands of others may have tables of the same names. */
function tableEntries(session: Session): readonly PaletteEntry[] {
  const { schema, currentSchema } = session
  if (!schema) return []
  // The cached list does not depend on currentSchema, so choosing another schema only orders the
  // same entries anew.
  const all = entriesOfTables.get(schema.tables) ?? makeTableEntries(schema, session)
  entriesOfTables.set(schema.tables, all)
  // Relies on the entries being in the same order as schema.tables: entry 5 was made from table 5.
  // Leaving a table out in makeTableEntries would break this.
  const isChosen = (_: PaletteEntry, at: number) => schema.tables[at]?.schema === currentSchema
  const chosen = all.filter(isChosen)
  return chosen.length === 0 ? all : chosen.concat(all.filter((entry, at) => !isChosen(entry, at)))
}

/**
 * The result outlives this session object, as it is cached for as long as schema.tables stays the
 * same array. Whatever can change during that time must not be built into the entries.
 */
function makeTableEntries(
  schema: SchemaInfo,
  { activeConfig, openTable }: Session,
): readonly PaletteEntry[] {
  const hasOneSchema = activeConfig?.engine === 'sqlite'
  const icon = <Table2 />
  return schema.tables.map(({ schema, name, rowCountEstimate: rows }): PaletteEntry => {
    const fullName = `${schema}.${name}`
    // The label has the short name where that is clear enough, and the keywords hold the other
    // form, so both can be searched: public.users is labelled "users" with the keyword
    // "public.users", and sales.users the other way round.
    const isPlain = schema === 'public' || hasOneSchema
    return {
      id: `table:${fullName}`,
      group: 'Tables',
      label: isPlain ? name : fullName,
      keywords: [isPlain ? fullName : name],
      meta: rows !== null && rows >= 0 ? `${formatK(rows)} ${plural(rows, 'row')}` : undefined,
      icon,
      run: () => openTable(schema, name, { preview: false }),
    }
  })
}

/**
 * Keyed by the scan result itself: a new result is listed afresh, but keys added to the same
 * object would go unnoticed.
 */
const entriesOfKeys = new WeakMap<RedisScanResult, readonly PaletteEntry[]>()

function keyEntries({ redisKeys, openRedisKey }: Session): readonly PaletteEntry[] {
  if (!redisKeys) return []
  const known = entriesOfKeys.get(redisKeys)
  if (known) return known
  const icon = <KeyRound />
  // The id and the call to open it use the key as stored; the label is just its readable form.
  // Keys beyond the first 5,000 cannot be found here.
  const entries = redisKeys.keys.slice(0, MOST_REDIS_KEYS).map(({ key, type }): PaletteEntry => ({
    id: `key:${key}`,
    group: 'Redis keys',
    label: displayRedisKey(key),
    icon,
    meta: type,
    run: () => openRedisKey(key),
  }))
  entriesOfKeys.set(redisKeys, entries)
  return entries
}

const entriesOfIndexes = new WeakMap<OsOverview, readonly PaletteEntry[]>()

/**
 * Cached by the overview object, as the Redis keys are by their scan result. An index of which
 * only the name is known shows no count.
 */
function indexEntries({ osOverview, openOsIndex }: Session): readonly PaletteEntry[] {
  if (!osOverview) return []
  const known = entriesOfIndexes.get(osOverview)
  if (known) return known
  const icon = <Boxes />
  const entries = osOverview.indices.map(({ index, docsCount, isNameOnly }): PaletteEntry => ({
    id: `index:${index}`,
    group: 'Indexes',
    label: index,
    icon,
    meta: isNameOnly ? undefined : `${formatK(docsCount)} docs`,
    run: () => openOsIndex(index),
  }))
  entriesOfIndexes.set(osOverview, entries)
  return entries
}

function savedQueryEntries({ settings, activeConfig, openSavedQuery }: Session): PaletteEntry[] {
  // Saved queries are kept per connection; one that has none yet gives an empty list.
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
  const { id, host, database } = connection
  // Both conditions are needed: a connection can be the active one without being connected yet or
  // any more. Choosing the live connection does nothing.
  const isLive = session.connectionState === 'connected' && session.activeConfig?.id === id
  const { presentationMode } = session.settings
  return {
    id: `conn:${id}`,
    group: 'Connections',
    label: connectionLabel(presentationMode, connection),
    keywords: [host, database],
    meta: isLive ? 'connected' : whereabouts(connection, presentationMode),
    icon: <Plug />,
    run: () => !isLive && connectAndLeave(id),
  }
}

/**
 * The check for a presentation has to come first, since the branches below show the host or the
 * file name. Otherwise a server reads "localhost:5432/b", and a missing host, port or database is
 * left out together with its separator.
 */
function whereabouts(connection: ConnectionConfig, presenting: boolean): string {
  const { engine, host, port, database } = connection
  if (presenting) return connectionAddress(connection, true)
  if (opensFile(engine)) return fileName(database)
  const server = [host, port].filter(Boolean).join(':')
  return database ? `${server}/${database}` : server
}

/**
 * Cuts up to the last slash of either kind, so "/data/shop.db" and "C:\data\shop.db" both give
 * "shop.db". A name without a slash stays as it is.
 */
export function fileName(path: string): string {
  return path.replace(/^.*[\\/]/s, '')
}

/** A number in a few letters: 2k, 2.5m. */
export function formatK(count: number): string {
  // Thousands are rounded to whole ones, millions to one decimal: 999 stays "999", 1,500 gives
  // "2k", 15,200 gives "15k" and 2,500,000 gives "2.5m".
  if (count < 1_000) return String(count)
  if (count < 1_000_000) return `${Math.round(count / 1_000)}k`
  return `${(count / 1_000_000).toFixed(1)}m`
}
