/*
 * Draws one row of the sidebar tree. The outer element carries the accessibility state, the
 * tooltip and the click handlers, and an inner component chosen by the row's type fills it.
 * Nothing here holds state: whether a row is open, starred or active comes in through props, and
 * presses go back out through callbacks. The helpers at the end build the texts for objects that
 * are neither relations nor sections.
 */
import { ChevronDown, ChevronRight, Folder, Star } from 'lucide-react'
import type { MouseEvent, ReactNode } from 'react'
import { cn } from '../../ui/cn'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import type { TreePlace } from '../../ui/tree'
import { TreeRowButton } from '../../ui/tree-row-button'
import {
  canExpand,
  rowName,
  type EntityRow,
  type ObjectRow,
  type RelationRow,
  type SectionRow,
} from './entity-rows'
import { objectIcon, relationIcon } from './row-icon'

export interface TreeRowViewProps {
  row: EntityRow
  place: TreePlace
  active: boolean // its table is the one last opened
  onActivate: (event: MouseEvent) => void
  onToggle: () => void
  onToggleFavorite: () => void
  onMenu: (event: MouseEvent) => void
}

/** A row of the tree. The tree itself keeps the keyboard, so nothing in here can be reached with Tab. */
export function TreeRowView(props: TreeRowViewProps) {
  const { row, place, active, onActivate, onMenu } = props
  return (
    <div
      id={place.id}
      role="treeitem"
      aria-label={rowName(row)}
      aria-level={row.level}
      aria-posinset={place.position}
      aria-setsize={place.count}
      aria-selected={active}
      aria-expanded={canExpand(row) ? 'expanded' in row && row.expanded : undefined}
      title={tooltipOf(row)}
      onClick={onActivate}
      onContextMenu={onMenu}
      className={cn(
        sidebarRowClass(active),
        'group/row',
        row.level === 2 && 'pl-6.5',
        place.focused && 'group-focus-visible/tree:shadow-focus',
      )}
    >
      {row.type === 'relation' ? (
        <Relation {...props} row={row} />
      ) : row.type === 'section' ? (
        <Section row={row} />
      ) : (
        <Item row={row} />
      )}
    </div>
  )
}

/**
 * The chevron is a mere sign here, not a button: a click anywhere on the section bubbles to the
 * row's `onActivate`.
 */
function Section({ row: { expanded, label, count } }: { row: SectionRow }) {
  const Chevron = expanded ? ChevronDown : ChevronRight
  return (
    <>
      <Chevron className="size-3" />
      <Folder />
      <Name>{label}</Name>
      <span className="text-12 text-fg-3 tabular-nums">{count}</span>
    </>
  )
}

/**
 * Unlike a section, a relation has separate controls for its star and its partitions, because
 * activating the row itself opens the table. Without children there is no partition button.
 */
function Relation({
  row: { table, favorite, childCount, expanded },
  active,
  onToggle,
  onToggleFavorite,
}: TreeRowViewProps & { row: RelationRow }) {
  // Takes the star's place on tables that are not favorites. Both symbols are rendered and CSS
  // swaps them on hover, so no hover state is needed.
  const Icon = relationIcon(table.kind)
  const Chevron = expanded ? ChevronDown : ChevronRight
  // The button shows the bare number, so its tooltip says what is counted: 1 gives "1 partition",
  // 3 gives "3 partitions".
  const partitions = childCount === 1 ? '1 partition' : `${childCount} partitions`
  return (
    <>
      <TreeRowButton
        label={`${favorite ? 'Unstar' : 'Star'} ${table.name}`}
        onPress={onToggleFavorite}
        className={cn(
          'group/star -mx-1.25 size-6 justify-center',
          active ? 'text-fg' : 'text-fg-3',
        )}
      >
        {favorite ? (
          <Star className="fill-current" />
        ) : (
          <>
            <Icon className="group-hover/star:hidden" />
            <Star className="hidden group-hover/star:block" />
          </>
        )}
      </TreeRowButton>
      <Name>{table.name}</Name>
      {childCount > 0 && (
        <TreeRowButton
          label={`${expanded ? 'Hide' : 'Show'} partitions of ${table.name}`}
          title={partitions}
          onPress={onToggle}
          className="-mr-1 h-5 gap-1.5 rounded-xs px-1 text-12 text-fg-3 tabular-nums hover:bg-control"
        >
          {childCount}
          <Chevron className="size-3" />
        </TreeRowButton>
      )}
    </>
  )
}

/**
 * Name and detail share one truncated span, so a narrow sidebar cuts the detail before the name.
 */
function Item({ row }: { row: ObjectRow }) {
  const Icon = objectIcon(row)
  return (
    <>
      <Icon />
      <span className="min-w-0 truncate">
        {rowName(row)}
        <span className="pl-1 text-fg-3">{detailOf(row)}</span>
      </span>
    </>
  )
}

/**
 * `flex-1` pushes what follows to the right edge. Without `min-w-0` a flex item would not shrink
 * below its text, and long names would not be truncated.
 */
function Name({ children }: { children: ReactNode }) {
  return <span className="min-w-0 flex-1 truncate">{children}</span>
}

/**
 * Has no default case on purpose of the types: under strict checks, a new kind of object row fails
 * to compile until it gets a detail here.
 */
function detailOf(row: ObjectRow): string {
  switch (row.type) {
    case 'routine':
      return `(${row.routine.args})`
    case 'type':
      return row.typeInfo.kind
    case 'extension':
      return row.extension.version
    case 'sequence':
      return ''
  }
}

function tooltipOf(row: EntityRow): string | undefined {
  if (row.type === 'section') return undefined
  if (row.type === 'relation') return `Open ${row.table.name}`
  return `${titleOf(row)}\nClick to open the definition`
}

/**
 * A routine `add` with args `a integer` that returns `integer` gives `add(a integer) → integer`.
 * The arrow is left out when `returns` is null.
 */
function titleOf(row: ObjectRow): string {
  if (row.type === 'extension') {
    const { name, version, schema } = row.extension
    return `${name} ${version} (schema ${schema})`
  }
  if (row.type !== 'routine') return rowName(row)
  const { name, args, returns } = row.routine
  return `${name}(${args})${returns === null ? '' : ` → ${returns}`}`
}
