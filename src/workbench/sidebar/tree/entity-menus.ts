// What the menu of a row offers, and that of the space below the rows.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import { tableViewFor } from '../../grid/table-view-for'
import { loadRelationCreateScript } from '../../structure/scripts/create-script'
import { buildDropScript } from '../../structure/scripts/drop-script'
import { qualified } from '../../structure/scripts/script-names'
import {
  buildInsertScript,
  buildSelectScript,
  buildTruncateScript,
} from '../../structure/scripts/table-scripts'
import { useSession } from '../../store/use-session'
import type { MenuEntry } from '../sidebar-context-menu'
import { useStructureDialogs } from '../../store/structure/use-structure-dialogs'
import { loadColumns, type EntityActions } from './entity-actions'
import type { EntityRow, ObjectRow, RelationRow } from './entity-rows'
import { cascadeStart, loadDefinition, loadDropTarget, objectIdentity } from './object-identity'

/**
 * Splits the rows three ways: relations and other objects get menus of their own, and what remains
 * is a heading, which can be toggled, refreshed and, for a schema, drawn as a diagram. The entries
 * are a snapshot: labels and disabled states are those of the moment the menu opened.
 */
export function menuFor(
  row: EntityRow,
  actions: EntityActions,
  toggleSection: (key: string) => void,
): MenuEntry[] {
  if (row.type === 'relation') return relationMenu(row, actions)
  if (row.type !== 'section') return objectMenu(row, actions)
  // The callback gets just the key; the caller works out the new state from its own set of
  // expanded keys.
  const toggle = item(row.expanded ? 'Collapse' : 'Expand', () => toggleSection(row.key))
  const diagram = row.section === 'schema' && hasDiagrams() ? [showDiagram(row.label)] : []
  return [toggle, ...diagram, SEPARATOR, refresh]
}

/** The menu entries that create something in the schema; none where Ketrel cannot do that. */
export function creationEntries(schema: string): MenuEntry[] {
  // An empty list also tells EntityList to hide its button for creating things, so the check
  // belongs here and not in the callers.
  if (!createsTables()) return []
  const { open } = useStructureDialogs.getState()
  return [
    write('New table…', () => open({ kind: 'createTable', schema })),
    write('New view…', () => open({ kind: 'createView', schema })),
    write('Import…', () => open({ kind: 'import', schema, table: null })),
  ]
}

/**
 * For a click beside the rows, where no table is meant and the schema as a whole is the subject.
 */
export function backgroundMenu(schema: string): MenuEntry[] {
  // Where no database was chosen, each has a diagram of its own.
  const hasDiagram = schema !== '' && hasDiagrams()
  // With no creation entries, joined drops that group, and the menu begins with the diagram or
  // Refresh instead of a separator.
  return joined(creationEntries(schema), hasDiagram ? [showDiagram(schema), refresh] : [refresh])
}

/**
 * Builds five groups: opening, copying, import and export, destroying, refreshing. Engine and
 * dialect are read once, when the menu opens, and the closures below keep them, so the scripts
 * match the connection for which the menu was built. Where the engine has pgExtras, the request to
 * drop also names the relation from which the search for cascading drops starts.
 */
function relationMenu({ table, favorite }: RelationRow, actions: EntityActions): MenuEntry[] {
  const { schema, name, kind } = table
  const engine = useSession.getState().activeConfig?.engine
  const dialect = dialectFor(engine)
  const target = qualified(schema, name, dialect)
  // Tables, partitioned tables and foreign tables pass. Views and materialized views do not, and
  // so get no INSERT, TRUNCATE or import.
  const holdsRows = kind !== 'view' && kind !== 'matview'
  const openImport = () =>
    useStructureDialogs.getState().open({ kind: 'import', schema, table: name })
  // The script is made on selection, not when the menu opens, so columns and definitions are not
  // loaded for a menu that is closed again. A promise is handed to copy without awaiting it. The
  // word serves twice: "DROP" is the label, and "DROP script" is what copy is told.
  const copyScript = (what: string, script: () => string | Promise<string>) =>
    item(what, () => actions.copy(`${what} script`, script()))
  // This and drop below serve two callers. The copied script calls them without an argument, so it
  // has no CASCADE, while the dialog receives the function itself as build and can pass the
  // cascade flag.
  const truncate = (cascade = false) => buildTruncateScript(schema, name, { cascade }, dialect)
  const drop = (cascade = false) => buildDropScript({ kind, schema, name }, cascade, dialect)
  return joined(
    [
      item('Open', () => actions.openRelation(table)),
      item('Open in new tab', () => actions.openRelation(table, { newTab: true })),
      ...(tableViewFor('structure', engine)
        ? [item('Open structure', () => actions.openStructure(table))]
        : []),
      ...(hasDiagrams() ? [item('Show diagram', () => actions.showDiagram(table))] : []),
      item(favorite ? 'Remove from favourites' : 'Add to favourites', () =>
        actions.toggleFavorite(table),
      ),
    ],
    [
      item('Copy name', () => actions.copy('name', name)),
      item('Copy qualified name', () => actions.copy('qualified name', target)),
      { type: 'label', label: 'Copy script as' },
      copyScript('CREATE', () => loadRelationCreateScript(schema, name, kind)),
      copyScript('SELECT', async () => {
        // SELECT needs just the names of the columns, whereas INSERT passes the whole column
        // objects on.
        const columns = await loadColumns(table)
        const names = columns.map((column) => column.name)
        return buildSelectScript(schema, name, names, dialect)
      }),
      ...(holdsRows
        ? [
            copyScript('INSERT', async () =>
              buildInsertScript(schema, name, await loadColumns(table), dialect),
            ),
            copyScript('TRUNCATE', () => truncate()),
          ]
        : []),
      copyScript('DROP', () => drop()),
    ],
    [
      ...(createsTables() && holdsRows ? [write('Import…', openImport)] : []),
      item('Export as CSV…', () => actions.exportRelation(table, 'csv')),
      item('Export as JSON…', () => actions.exportRelation(table, 'json')),
    ],
    [
      ...(holdsRows
        ? [
            destroy('Truncate…', () =>
              actions.confirm({
                verb: 'Truncate',
                target,
                detail: 'Every row is deleted; the table itself stays. This cannot be undone.',
                build: truncate,
              }),
            ),
          ]
        : []),
      destroy('Drop…', () =>
        actions.confirm({
          verb: 'Drop',
          target,
          build: drop,
          ...(engineCaps(engine).pgExtras && {
            cascadesFrom: [{ kind: 'relation', name: target }],
          }),
        }),
      ),
    ],
    [refresh],
  )
}

/**
 * Serves routines, sequences, types and extensions alike; what differs between them comes from the
 * functions of object-identity. The second copy entry is left out where both names are equal, as
 * for an extension.
 */
function objectMenu(row: ObjectRow, actions: EntityActions): MenuEntry[] {
  const { name, qualifiedName } = objectIdentity(row)
  // Works in two steps: the target is awaited first, then a plain function comes back that can
  // build the statement with or without CASCADE. The dialog can thus switch between the two
  // without loading again.
  const loadDrop = async () => {
    const target = await loadDropTarget(row)
    return (cascade = false) => buildDropScript(target, cascade)
  }
  return joined(
    [item('Open definition', () => actions.openDefinition(row))],
    [
      item('Copy name', () => actions.copy('name', name)),
      ...(qualifiedName === name
        ? []
        : [item('Copy qualified name', () => actions.copy('qualified name', qualifiedName))]),
      { type: 'label', label: 'Copy script as' },
      item('CREATE', () => actions.copy('CREATE script', loadDefinition(row))),
      item('DROP', () =>
        actions.copy(
          'DROP script',
          loadDrop().then((drop) => drop()),
        ),
      ),
    ],
    [destroy('Drop…', () => actions.confirmDrop(qualifiedName, loadDrop(), cascadeStart(row)))],
    [refresh],
  )
}

/** The dialogs write PostgreSQL's statements. */
function createsTables(): boolean {
  // Without a connection engine is undefined, and engineCaps has to answer for that as well.
  const { engine } = useSession.getState().activeConfig ?? {}
  return engineCaps(engine).structureEditor
}

function hasDiagrams(): boolean {
  return engineCaps(useSession.getState().activeConfig?.engine).er
}

/**
 * One shared object stands for every separator, so nothing may change it.
 */
const SEPARATOR: MenuEntry = { type: 'separator' }

function item(label: string, onSelect: () => void): MenuEntry & { type: 'item' } {
  return { type: 'item', label, onSelect }
}

function showDiagram(schema: string): MenuEntry {
  return item('Show diagram', () => useSession.getState().openErDiagram({ schema }))
}

/**
 * Built once when the module loads and shared by all menus. That works because the store is read
 * inside the callback, on selection, and not here.
 */
const refresh = item('Refresh', () => void useSession.getState().refreshSchema())

/**
 * For entries that change the database. On a read-only connection they stay visible but disabled,
 * with a hint that gives the reason; elsewhere neither property is added.
 */
function write(label: string, onSelect: () => void): MenuEntry {
  const isReadOnly = useSession.getState().activeConfig?.readOnly === true
  return { ...item(label, onSelect), ...(isReadOnly && { disabled: true, hint: 'read-only' }) }
}

/**
 * Goes through write, so truncating and dropping are disabled on a read-only connection too.
 */
function destroy(label: string, onSelect: () => void): MenuEntry {
  return { ...write(label, onSelect), destructive: true } as MenuEntry
}

/**
 * Puts a separator between groups, but none at either end or twice in a row. Empty groups must go
 * first, because the index decides who gets a separator: [], [a, b], [c] becomes a, b, separator,
 * c. Callers can therefore pass groups that may turn out empty.
 */
function joined(...groups: MenuEntry[][]): MenuEntry[] {
  const filled = groups.filter((group) => group.length > 0)
  return filled.flatMap((group, index) => (index === 0 ? group : [SEPARATOR, ...group]))
}
