import {
  useId,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { useSession } from '../../store/use-session'
import { useRowWindow } from '../../ui/use-row-window'
import type { EntityActions } from './entity-actions'
import type { EntityRow } from './entity-rows'
import { treeKeyAction, typedRow } from './tree-key-action'
import { TreeRowView } from './tree-row-view'

const PAD_PX = 4 // above the first row and below the last

export interface SchemaTreeHandle {
  /** Gives the keyboard to the first row. */
  enter(): void
  activateFirst(): void
}

export interface SchemaTreeProps {
  ref: Ref<SchemaTreeHandle>
  label: string
  rows: readonly EntityRow[]
  actions: EntityActions
  setOpen: (key: string, isOpen: boolean) => void
  onMenu: (asked: { row: EntityRow | undefined; x: number; y: number }) => void
  children?: ReactNode // in place of rows
}

/**
 * The rows that are in sight. The keyboard stays on the tree itself, which names the row that the keys act
 * on: that one may scroll out of the page.
 */
export function SchemaTree({
  ref,
  label,
  rows,
  actions,
  setOpen,
  onMenu,
  children,
}: SchemaTreeProps) {
  const id = useId()
  const tree = useRef<HTMLDivElement>(null)
  const [focus, setFocus] = useState<{ key: string; index: number } | null>(null)
  const activeTable = useSession((session) => session.activeTable)
  const places = useMemo(() => placesOf(rows), [rows])
  const { start, end, topPadPx, bottomPadPx, scrollToRow } = useRowWindow(tree, rows.length, {
    headerPx: PAD_PX,
  })
  const focused = focus ? currentIndex(rows, focus) : -1

  function focusRow(index: number): void {
    const row = rows[index]
    if (!row) return
    setFocus({ key: row.key, index })
    scrollToRow(index)
  }

  function activate(row: EntityRow): void {
    if (row.type === 'relation') actions.openRelation(row.table)
    else if (row.type === 'section') setOpen(row.key, !row.expanded)
    else actions.openDefinition(row)
  }

  useImperativeHandle(ref, () => ({
    enter() {
      focusRow(0)
      tree.current?.focus()
    },
    activateFirst() {
      if (rows[0]) activate(rows[0])
    },
  }))

  function openRowMenu(): void {
    const index = Math.max(focused, 0)
    const element = document.getElementById(`${id}-${index}`) ?? tree.current
    const { left = 0, bottom = 0 } = element?.getBoundingClientRect() ?? {}
    focusRow(index)
    onMenu({ row: rows[index], x: left + 24, y: bottom })
  }

  function act(event: KeyboardEvent): boolean {
    if (rows.length === 0) return false
    const { key, ctrlKey, altKey, metaKey, shiftKey } = event
    if (key === 'ContextMenu' || (key === 'F10' && shiftKey)) {
      openRowMenu()
      return true
    }
    if (ctrlKey || altKey || metaKey) return false
    const action = treeKeyAction(rows, focused, key)
    if (action) {
      if ('key' in action) setOpen(action.key, action.type === 'expand')
      else if (action.type === 'focus') focusRow(action.index)
      else activate(rows[action.index]!)
      return true
    }
    const typed = /^\S$/u.test(key) ? typedRow(rows, focused, key) : undefined
    if (typed === undefined) return false
    focusRow(typed)
    return true
  }

  return (
    <div
      ref={tree}
      role="tree"
      aria-label={label}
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
        event.preventDefault()
        onMenu({ row: undefined, x: event.clientX, y: event.clientY })
      }}
      className="group/tree min-h-0 flex-1 overflow-auto px-2 outline-none"
    >
      {children}
      <div style={{ height: PAD_PX + topPadPx }} />
      {rows.slice(start, end).map((row, offset) => {
        const index = start + offset
        return (
          <TreeRowView
            key={row.key}
            id={`${id}-${index}`}
            row={row}
            place={places[index]!}
            active={
              row.type === 'relation' &&
              row.table.name === activeTable?.name &&
              row.table.schema === activeTable.schema
            }
            focused={index === focused}
            onActivate={() => {
              focusRow(index)
              activate(row)
            }}
            onToggle={() => setOpen(row.key, !('expanded' in row && row.expanded))}
            onToggleFavorite={() => row.type === 'relation' && actions.toggleFavorite(row.table)}
            onMenu={(event: MouseEvent) => {
              event.preventDefault()
              event.stopPropagation()
              focusRow(index)
              onMenu({ row, x: event.clientX, y: event.clientY })
            }}
          />
        )
      })}
      <div style={{ height: bottomPadPx + PAD_PX }} />
    </div>
  )
}

/** Rows come and go while the schema is read again; then the keys stay with their row, if it is left. */
function currentIndex(
  rows: readonly EntityRow[],
  { key, index }: { key: string; index: number },
): number {
  if (rows[index]?.key === key) return index
  const moved = rows.findIndex((row) => row.key === key)
  return moved < 0 ? Math.min(index, rows.length - 1) : moved
}

/** Told to screen readers, since most rows are not in the page. */
function placesOf(rows: readonly EntityRow[]): { position: number; count: number }[] {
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
