import { ChevronDown, ChevronRight, Eye, EyeOff } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import type { TreePlace } from '../../ui/tree'
import { useDocumentMasking } from '../documents/document-masking'
import { OsBadge } from '../os-badge'
import type { FieldNote, FieldRowData, FieldValue } from './field-rows'

export interface FieldRowProps {
  row: FieldRowData
  place: TreePlace
  isColumn: boolean
  onActivate: () => void
  onToggleColumn: () => void
}

export function FieldRow({ row, place, isColumn, onActivate, onToggleColumn }: FieldRowProps) {
  const { leaf, stats, expanded } = row
  const { path, conflicts } = leaf
  const type = leaf.type ?? stats?.type
  const Chevron = expanded ? ChevronDown : ChevronRight
  const Visibility = isColumn ? Eye : EyeOff
  // Where it is cut, `customer.address.city` keeps its end, which tells it from its neighbours.
  const nameStart = Math.max(0, path.lastIndexOf('.'))
  return (
    <div
      {...treeItem(place, 1)}
      aria-label={path}
      aria-expanded={expanded}
      aria-selected={isColumn}
      className={rowClass(place, 'gap-0.5 pl-0')}
    >
      <InRow label={expanded ? 'Collapse' : 'Expand'} place={place} onPress={onActivate}>
        <Chevron />
      </InRow>
      <InRow
        label={isColumn ? 'Hide column' : 'Show column'}
        title={isColumn ? 'Hide column' : 'Add as column'}
        pressed={isColumn}
        place={place}
        onPress={onToggleColumn}
      >
        <Visibility className={cn(!isColumn && 'opacity-60')} />
      </InRow>
      <span
        title={path}
        onClick={onActivate}
        className={cn('flex min-w-0 flex-1', isColumn ? 'text-fg' : 'text-fg-2')}
      >
        <span className="truncate">{path.slice(0, nameStart)}</span>
        <span className="max-w-full shrink-0 truncate">{path.slice(nameStart)}</span>
      </span>
      {typeof stats?.cardinality === 'number' && (
        <span
          title="Distinct values (approximate)"
          className="px-1 font-mono text-11 text-fg-3 tabular-nums"
        >
          {stats.cardinality.toLocaleString()}
        </span>
      )}
      {type && (
        <OsBadge tone={conflicts ? 'warn' : 'neutral'}>{conflicts ? `${type}*` : type}</OsBadge>
      )}
    </div>
  )
}

/** Shows a note about a field. If it is cut off, the tooltip has all of it. */
export function FieldNoteRow({ row: { text }, place }: { row: FieldNote; place: TreePlace }) {
  return (
    <div
      {...treeItem(place, 2)}
      title={text}
      className={rowClass(place, 'pl-6 text-12 text-fg-2 hover:bg-transparent')}
    >
      <span className="truncate">{text}</span>
    </div>
  )
}

export interface FieldValueRowProps {
  row: FieldValue
  place: TreePlace
  onActivate: () => void
}

export function FieldValueRow({ row, place, onActivate }: FieldValueRowProps) {
  const { path, count, share, isText } = row
  const value = useDocumentMasking().shown(path, isText ? row.value : Number(row.value), row.value)
  return (
    <div
      {...treeItem(place, 2)}
      aria-label={`${value}, ${count.toLocaleString()}`}
      title={`Filter to ${path} = ${value}`}
      onClick={onActivate}
      className={rowClass(place, 'relative pl-6 font-mono text-12')}
    >
      <span
        aria-hidden
        className="absolute inset-y-0.5 left-4.5 rounded-xs bg-(--tint-accent)"
        style={{ width: `calc((100% - 22px) * ${share})` }}
      />
      <span className="relative min-w-0 flex-1 truncate">{value}</span>
      <span className="relative text-11 text-fg-2 tabular-nums">{count.toLocaleString()}</span>
    </div>
  )
}

function treeItem({ id, position, count }: TreePlace, level: number) {
  return {
    id,
    role: 'treeitem',
    'aria-level': level,
    'aria-posinset': position,
    'aria-setsize': count,
  }
}

function rowClass(place: TreePlace, className: string): string {
  return cn(
    sidebarRowClass(false),
    className,
    place.focused && 'group-focus-visible/tree:shadow-focus',
  )
}

interface InRowProps {
  label: string
  title?: string
  pressed?: boolean
  place: TreePlace
  onPress: () => void
  children: ReactNode
}

/** A button in a row. Tab leads to it from the row that the arrow keys have come to. */
function InRow({ label, title = label, pressed, place, onPress, children }: InRowProps) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="icon-xs"
      tabIndex={place.focused ? 0 : -1}
      aria-label={label}
      aria-pressed={pressed}
      title={title}
      className="w-4.5 shrink-0 not-disabled:aria-pressed:not-hover:bg-transparent"
      onClick={onPress}
    >
      {children}
    </Button>
  )
}
