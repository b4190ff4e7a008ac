import {
  ChevronDown,
  ChevronRight,
  Clock,
  Ellipsis,
  KeyRound,
  Square,
  SquareCheck,
} from 'lucide-react'
import { memo, type MouseEvent } from 'react'
import type { RedisKeyMeta, RedisValueType } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { cn } from '../../ui/cn'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import type { TreePlace } from '../../ui/tree'
import { TreeRowButton } from '../../ui/tree-row-button'
import { formatTtlShort } from '../time-texts'
import type { KeyRow as Row } from './key-tree'

const INDENT_PX = 12
const ROW_BUTTON = 'h-5 w-4 justify-center text-fg-3 hover:text-fg'

// Created once, so that React skips them when a row takes over the elements of another.
const chevronDown = <ChevronDown className="size-3" />
const chevronRight = <ChevronRight className="size-3" />
const ellipsis = <Ellipsis className="size-3.5" />
const clock = <Clock className="size-3" />
const keyMark = <KeyRound className="text-fg-3" />

const SHORT_TYPES: Readonly<Record<RedisValueType, string>> = {
  string: 'str',
  list: 'list',
  set: 'set',
  zset: 'zset',
  hash: 'hash',
  stream: 'stream',
  json: 'json',
  none: 'none',
  unknown: '?',
}

export interface KeyRowProps {
  row: Row
  place: TreePlace
  isActive: boolean // it is the key opened last
  isChecked: boolean | undefined // undefined outside bulk selection
  isPartial: boolean // there may be more keys that are not listed yet
  onOpen: () => void
  onToggle: () => void
  onMenu: (event: MouseEvent) => void
}

/**
 * Draws one row. While the tree scrolls, only rows that are new are drawn: the callbacks are not compared, since they
 * do the same for the same row.
 */
export const KeyRow = memo(
  RowView,
  ({ row, place, ...facts }, next) =>
    row === next.row &&
    PLACE_FIELDS.every((field) => place[field] === next.place[field]) &&
    FACTS.every((fact) => facts[fact] === next[fact]),
)

const PLACE_FIELDS = ['id', 'position', 'count', 'focused'] as const
const FACTS = ['isActive', 'isChecked', 'isPartial'] as const

/** The tree keeps the keyboard, so nothing in here can be reached with Tab. */
function RowView(props: KeyRowProps) {
  const { row, place, isActive, isChecked, isPartial, onOpen, onToggle, onMenu } = props
  const { node, depth, expanded } = row
  const { token, meta, keyCount } = node
  const isFolder = node.below.length > 0
  const name = rowName(row)
  const isSelected = isChecked ?? isActive
  const count = isFolder ? keyCount.toLocaleString() + (isPartial ? '+' : '') : ''
  return (
    <div
      id={place.id}
      role="treeitem"
      aria-label={meta ? name : `${name} (${count} keys)`}
      aria-level={depth + 1}
      aria-posinset={place.position}
      aria-setsize={place.count}
      aria-selected={meta ? isSelected : false}
      aria-expanded={isFolder ? expanded : undefined}
      title={name}
      onClick={onOpen}
      onContextMenu={onMenu}
      style={{ paddingLeft: 6 + depth * INDENT_PX }} // a key has its icon where a folder has its arrow
      className={cn(
        sidebarRowClass(isActive || isChecked === true),
        'group/row gap-1 contain-strict',
        place.focused && 'group-focus-visible/tree:shadow-focus',
      )}
    >
      {isFolder && (
        <TreeRowButton
          label={expanded ? `Fold ${name}` : `Unfold ${name}`}
          onPress={onToggle}
          className={ROW_BUTTON}
        >
          {expanded ? chevronDown : chevronRight}
        </TreeRowButton>
      )}
      {meta && <KeyMark isChecked={isChecked} />}
      <span className={cn('min-w-0 flex-1 truncate', token === '' && 'text-fg-3')}>
        {displayRedisKey(token) || '(empty)'}
      </span>
      {meta && <Facts meta={meta} />}
      {isFolder && (
        <span
          title={isPartial ? 'Loaded so far — the scan has not finished' : undefined}
          className="text-12 text-fg-3 tabular-nums"
        >
          {count}
        </span>
      )}
      <TreeRowButton
        label={`Actions for ${name}`}
        onPress={onMenu}
        className={cn(
          ROW_BUTTON,
          '-mr-1.5 opacity-0 group-hover/row:opacity-100',
          place.focused && 'group-focus-visible/tree:opacity-100',
        )}
      >
        {ellipsis}
      </TreeRowButton>
    </div>
  )
}

/** A key by its whole name, a namespace by the pattern of what is in it. */
function rowName({ node: { meta, path } }: Row): string {
  return meta ? displayRedisKey(meta.key) : `${displayRedisKey(path)}:*`
}

function KeyMark({ isChecked }: { isChecked: boolean | undefined }) {
  if (isChecked === undefined) return keyMark
  const Icon = isChecked ? SquareCheck : Square
  return <Icon className={cn(isChecked ? 'text-fg' : 'text-fg-3')} />
}

function Facts({ meta: { type, ttlMs } }: { meta: RedisKeyMeta }) {
  const ttl = ttlMs !== null && formatTtlShort(ttlMs)
  return (
    <>
      {ttl !== false && (
        <span
          title={`Expires in ${ttl} (at scan time)`}
          className="flex items-center gap-1 text-11 text-fg-3 tabular-nums"
        >
          {clock}
          {ttl}
        </span>
      )}
      <span className="text-11 text-fg-2">{SHORT_TYPES[type]}</span>
    </>
  )
}
