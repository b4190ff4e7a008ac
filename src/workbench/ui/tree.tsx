import {
  useId,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { cn } from './cn'
import { treeKeyAction, typedRow, type TreeRow } from './tree-key-action'
import { useMovedRows } from './use-moved-rows'
import { useRowSlots } from './use-row-slots'
import { useRowWindow } from './use-row-window'

const PAD_PX = 4 // above the first row and below the last

export interface TreeHandle {
  /** Moves the focus to the first row. */
  enter(): void
  activateFirst(): void
}

/** What `renderRow` needs for the element of a row, such as its id and its place among its siblings. */
export interface TreePlace {
  readonly id: string
  readonly position: number
  readonly count: number
  readonly focused: boolean // the one that keys act on
  readonly slot: number // a `key` for rows that are costly to make: they take over the elements of others
  /** Makes this the row that keys act on. */
  focus(): void
}

export interface TreeProps<Row extends TreeRow> {
  ref?: Ref<TreeHandle>
  label: string
  isMultiselectable?: boolean
  rows: readonly Row[]
  nameOf: (row: Row) => string // found by its first letter
  canExpand: (row: Row) => boolean
  setOpen: (key: string, isOpen: boolean) => void
  onActivate: (row: Row) => void
  onMenu?: (asked: { row: Row | undefined; x: number; y: number }) => void
  renderRow: (row: Row, place: TreePlace) => ReactNode // a `treeitem`, 24 px high, with a key
  children?: ReactNode // in place of rows
  className?: string
}

/**
 * The rows that are in sight. The keyboard stays on the tree itself, which names the row that the keys act
 * on: that one may scroll out of the page.
 */
export function Tree<Row extends TreeRow>({
  ref,
  label,
  isMultiselectable,
  rows,
  nameOf,
  canExpand,
  setOpen,
  onActivate,
  onMenu,
  renderRow,
  children,
  className,
}: TreeProps<Row>) {
  const id = useId()
  const tree = useRef<HTMLDivElement>(null)
  const [focus, setFocus] = useState<{ key: string; index: number } | null>(null)
  const places = useMemo(() => placesOf(rows), [rows])
  const { start, end, topPadPx, bottomPadPx, scrollToRow } = useRowWindow(tree, rows.length, {
    headerPx: PAD_PX,
  })
  const slotOf = useRowSlots(start, end)
  const drawn = rows.slice(start, end)
  const pressHandlers = useMovedRows({ start, keys: drawn.map(({ key }) => key) })
  const focused = focus ? currentIndex(rows, focus) : -1

  function focusRow(index: number): void {
    const row = rows[index]
    if (!row) return
    setFocus({ key: row.key, index })
    scrollToRow(index)
  }

  useImperativeHandle(ref, () => ({
    enter() {
      focusRow(0)
      tree.current?.focus()
    },
    activateFirst() {
      if (rows[0]) onActivate(rows[0])
    },
  }))

  function openRowMenu(): void {
    const index = Math.max(focused, 0)
    const element = document.getElementById(`${id}-${index}`) ?? tree.current
    const { left = 0, bottom = 0 } = element?.getBoundingClientRect() ?? {}
    focusRow(index)
    onMenu?.({ row: rows[index], x: left + 24, y: bottom })
  }

  function act(event: KeyboardEvent): boolean {
    // Keys typed into a control inside a row are its own.
    if (rows.length === 0 || event.target !== event.currentTarget) return false
    const { key, ctrlKey, altKey, metaKey, shiftKey } = event
    if (onMenu && (key === 'ContextMenu' || (key === 'F10' && shiftKey))) {
      openRowMenu()
      return true
    }
    if (ctrlKey || altKey || metaKey) return false
    const action = treeKeyAction(rows, focused, key, canExpand)
    if (action) {
      if ('key' in action) setOpen(action.key, action.type === 'expand')
      else if (action.type === 'focus') focusRow(action.index)
      else onActivate(rows[action.index]!)
      return true
    }
    const typed = /^\S$/u.test(key) ? typedRow(rows, focused, key, nameOf) : undefined
    if (typed === undefined) return false
    focusRow(typed)
    return true
  }

  return (
    <div
      ref={tree}
      role="tree"
      aria-label={label}
      aria-multiselectable={isMultiselectable}
      aria-activedescendant={focused < 0 ? undefined : `${id}-${focused}`}
      tabIndex={0}
      onKeyDown={(event) => {
        if (act(event)) event.preventDefault()
      }}
      onMouseDown={(event) => {
        // A press on a button within a row must not take the keyboard from the tree.
        if (!(event.target as Element).closest('button')) return
        event.preventDefault()
        tree.current?.focus({ preventScroll: true, focusVisible: false })
      }}
      onContextMenu={(event) => {
        if (!onMenu) return
        event.preventDefault()
        onMenu({ row: undefined, x: event.clientX, y: event.clientY })
      }}
      {...pressHandlers}
      className={cn('group/tree min-h-0 flex-1 overflow-auto px-2 outline-none', className)}
    >
      {children}
      <div style={{ height: PAD_PX + topPadPx }} />
      {drawn.map((row, offset) => {
        const index = start + offset
        return renderRow(row, {
          id: `${id}-${index}`,
          ...places[index]!,
          focused: index === focused,
          slot: slotOf(index),
          focus: () => focusRow(index),
        })
      })}
      <div style={{ height: bottomPadPx + PAD_PX }} />
    </div>
  )
}

/**
 * The place of the focused row. Rows come and go while they are read again; the focus stays
 * with its row, if it is left.
 */
function currentIndex(
  rows: readonly TreeRow[],
  { key, index }: { key: string; index: number },
): number {
  if (rows[index]?.key === key) return index
  const moved = rows.findIndex((row) => row.key === key)
  return moved < 0 ? Math.min(index, rows.length - 1) : moved
}

/** The place of each row among its siblings, for screen readers: most rows are not in the page. */
function placesOf(rows: readonly TreeRow[]): { position: number; count: number }[] {
  const counts = new Map<string | null, number>()
  const positions = rows.map(({ parentKey }) => {
    const position = (counts.get(parentKey) ?? 0) + 1
    counts.set(parentKey, position)
    return position
  })
  return rows.map(({ parentKey }, index) => ({
    position: positions[index]!,
    count: counts.get(parentKey)!,
  }))
}
