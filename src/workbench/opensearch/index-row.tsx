/*
 * Draws one index in the sidebar tree, with its health, name and document count, and buttons to
 * search or delete it. A click on the row opens the index, while the buttons keep their clicks to
 * themselves. The count and the buttons share one place: hover, or keyboard focus in the tree,
 * swaps one for the other. Everything it shows comes from props, and each action is handed back to
 * the parent.
 */
import { Search, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import type { OsIndex } from '../../shared/opensearch/records'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { sidebarRowClass } from '../ui/sidebar-row-class'
import type { TreePlace } from '../ui/tree'
import { formatBytes } from '../base/format-bytes'
import { fmtCount } from './display-texts'
import { HealthDot } from './health-dot'

export interface IndexRowProps {
  index: OsIndex
  /**
   * 1 for a member of an opened group, which is indented. The level told to screen readers counts
   * from one, so it is depth + 1.
   */
  depth: 0 | 1
  place: TreePlace
  active: boolean // it is the one opened last
  canWrite: boolean
  /**
   * Replaces the tooltip of the delete button when it is not null; canWrite alone decides whether
   * the button is disabled.
   */
  writeRefusal: string | null
  onOpen: () => void
  onSearch: () => void
  onDelete: () => void
}

export function IndexRow({
  index: { index, health, status, docsCount, storeBytes, isNameOnly = false },
  depth,
  place,
  active,
  canWrite,
  writeRefusal,
  onOpen,
  onSearch,
  onDelete,
}: IndexRowProps) {
  const isClosed = status === 'close'
  const size = `${docsCount.toLocaleString()} docs · ${formatBytes(storeBytes)}`
  // For an index known only by name, the other fields say nothing about it, so the tooltip is the
  // bare name. Otherwise it reads like "users · green · open · 10 docs · …".
  const facts = isNameOnly ? '' : ` · ${health} · ${status} · ${size}`
  // The count carries the opposite classes, so a change to one set needs the same change in the
  // other, or both show at once.
  const atHand = cn('hidden group-hover/row:flex', place.focused && 'group-focus-within/tree:flex')
  return (
    <div
      id={place.id}
      role="treeitem"
      aria-label={index}
      aria-level={depth + 1}
      aria-posinset={place.position}
      aria-setsize={place.count}
      aria-selected={active}
      title={`${index}${facts}`}
      onClick={onOpen}
      className={cn(
        sidebarRowClass(active),
        'group/row pl-2',
        depth === 1 && 'pl-6',
        place.focused && 'group-focus-visible/tree:shadow-focus',
      )}
    >
      <HealthDot health={health} />
      <span className={cn('min-w-0 flex-1 truncate', isClosed && 'text-fg-3')}>{index}</span>
      <span
        className={cn(
          'text-12 text-fg-3 tabular-nums group-hover/row:hidden',
          place.focused && 'group-focus-within/tree:hidden',
        )}
      >
        {isClosed ? 'closed' : !isNameOnly && fmtCount(docsCount)}
      </span>
      <span className={cn('-mr-1.5', atHand)}>
        <RowAction
          label={`Open search on ${index}`}
          title="Open search"
          place={place}
          onPress={onSearch}
        >
          <Search />
        </RowAction>
        <RowAction
          label={`Delete index ${index}`}
          title={writeRefusal ?? 'Delete index'}
          disabled={!canWrite}
          place={place}
          onPress={onDelete}
        >
          <Trash2 />
        </RowAction>
      </span>
    </div>
  )
}

/** A button in a row. Tab leads to it from the row that the arrow keys have come to. */
function RowAction({
  label,
  title,
  disabled = false,
  place,
  onPress,
  children,
}: {
  /**
   * Names the index as well, since screen readers would otherwise meet the same button name in
   * every row.
   */
  label: string
  title: string
  disabled?: boolean
  place: TreePlace
  onPress: () => void
  children: ReactNode
}) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="icon-xs"
      tabIndex={place.focused ? 0 : -1}
      aria-label={label}
      title={title}
      disabled={disabled}
      onClick={(event) => {
        // Without this the click would bubble up to the row and open the index too, even when the
        // button was meant to delete it.
        event.stopPropagation()
        onPress()
      }}
    >
      {children}
    </Button>
  )
}
