/*
 * Draws the sidebar row that stands for a family of indexes, with a chevron for its state, its
 * name and its counts. It keeps no state: a click anywhere on it calls onToggle, and the new state
 * comes back through the group.
 */
import { ChevronDown, ChevronRight, Layers } from 'lucide-react'
import { counted } from '../../shared/plural'
import { cn } from '../ui/cn'
import { sidebarRowClass } from '../ui/sidebar-row-class'
import type { TreePlace } from '../ui/tree'
import { fmtCount } from './display-texts'
import type { IndexGroupRow as Group } from './index-rows'

export interface IndexGroupRowProps {
  group: Group
  /**
   * Supplies the position among siblings that is announced to screen readers. The focus ring also
   * needs visible focus on the surrounding tree.
   */
  place: TreePlace
  onToggle: () => void
}

export function IndexGroupRow({ group, place, onToggle }: IndexGroupRowProps) {
  // When docs is null only the number of members is shown, so an unknown total is not mistaken for
  // zero.
  const { name, members, docs, expanded } = group
  const Chevron = expanded ? ChevronDown : ChevronRight
  return (
    <div
      id={place.id}
      role="treeitem"
      aria-label={`${name} (${members} indices)`}
      aria-level={1}
      aria-posinset={place.position}
      aria-setsize={place.count}
      aria-selected={false}
      aria-expanded={expanded}
      title={counted(members, 'index', 'indices')}
      onClick={onToggle}
      className={cn(
        sidebarRowClass(false),
        place.focused && 'group-focus-visible/tree:shadow-focus',
      )}
    >
      <Chevron className="size-3" />
      <Layers />
      <span className="min-w-0 flex-1 truncate">{name}</span>
      <span className="text-12 text-fg-3 tabular-nums">
        {members}
        {docs !== null && ` · ${fmtCount(docs)}`}
      </span>
    </div>
  )
}
