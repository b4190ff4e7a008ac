import type { ReactNode, Ref } from 'react'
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
  const activeTable = useSession((session) => session.activeTable)

  function activate(row: EntityRow): void {
    if (row.type === 'relation') actions.openRelation(row.table)
    else if (row.type === 'section') setOpen(row.key, !row.expanded)
    else actions.openDefinition(row)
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
          active={
            row.type === 'relation' &&
            row.table.name === activeTable?.name &&
            row.table.schema === activeTable.schema
          }
          onActivate={() => {
            place.focus()
            activate(row)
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
