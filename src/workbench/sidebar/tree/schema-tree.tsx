/*
 * Renders the rows it is given through the generic `Tree` and sends both the tree's activation and
 * mouse clicks on a row through `activate`. Rows, open state and actions belong to the caller. The
 * one thing read from the session is the table of the active tab, whose row is marked.
 */
import type { ReactNode, Ref } from 'react'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { Tree, type TreeHandle } from '../../ui/tree'
import type { EntityActions } from './entity-actions'
import { canExpand, rowName, type EntityRow } from './entity-rows'
import { TreeRowView } from './tree-row-view'

export interface SchemaTreeProps {
  ref: Ref<TreeHandle>
  label: string
  rows: readonly EntityRow[]
  actions: EntityActions
  setOpen: (key: string, isOpen: boolean) => void
  onMenu: (asked: { row: EntityRow | undefined; x: number; y: number }) => void
  children?: ReactNode // in place of rows
}

export function SchemaTree({ actions, setOpen, onMenu, ...tree }: SchemaTreeProps) {
  const shownTable = useSession((session) => {
    const tab = activeTab(session)
    return tab?.kind === 'table' ? keyOf(tab.tableSchema, tab.tableName) : undefined
  })

  // `clicks` is the browser's click count, so the second click of a double click (2) does not open
  // a second definition tab. Relations and sections ignore the count, so a double click on a
  // section toggles it twice.
  function activate(row: EntityRow, clicks = 1): void {
    if (row.type === 'relation') actions.openRelation(row.table)
    else if (row.type === 'section') setOpen(row.key, !row.expanded)
    else if (clicks <= 1) actions.openDefinition(row) // each one opens a tab of its own
  }

  return (
    <Tree
      {...tree}
      canExpand={canExpand}
      setOpen={setOpen}
      onMenu={onMenu}
      nameOf={rowName}
      onActivate={activate}
      renderRow={(row, place) => (
        <TreeRowView
          key={row.key}
          row={row}
          place={place}
          active={row.type === 'relation' && keyOf(row.table.schema, row.table.name) === shownTable}
          onActivate={({ detail: clicks }) => {
            place.focus()
            activate(row, clicks)
          }}
          onToggle={() => setOpen(row.key, !('expanded' in row && row.expanded))}
          onToggleFavorite={() => row.type === 'relation' && actions.toggleFavorite(row.table)}
          onMenu={(event) => {
            event.preventDefault()
            event.stopPropagation()
            place.focus()
            onMenu({ row, x: event.clientX, y: event.clientY })
          }}
        />
      )}
    />
  )
}

/**
 * Encoding the pair keeps the border between its parts: `["a.b","c"]` and `["a","b.c"]` differ,
 * though both would read `a.b.c` when joined with a dot.
 */
function keyOf(schema: string | undefined, name: string | undefined): string {
  return JSON.stringify([schema, name])
}
