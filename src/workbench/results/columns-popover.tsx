/*
 * Shows the columns of a result in a searchable list, where choosing an entry hides or shows that
 * column and a button in the entry pins it. Which columns are hidden or pinned is read from two
 * sets of names on the tab. Changes go the other way, through actions of the session store, and
 * nothing is kept in this component. The counts in the title, heading and button are worked out
 * from the same sets, and the bulk actions appear when they would have something to do.
 */
import { Columns3, Eye, EyeOff, Pin, PinOff } from 'lucide-react'
import type { ReactNode } from 'react'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { namedFirst } from '../ui/fuzzy-match'
import { OptionButton } from '../ui/option-button'
import { OptionDetail, SearchList } from '../ui/search-list'
import type { ToolProps } from './tool-props'
import { shownName, useToolColumns } from './tool-columns'
import { ToolPopover } from './tool-popover'

/**
 * Below this count SearchList gets no placeholder at all, instead of an empty one.
 */
const SEARCHED_FROM = 9 // columns; fewer are found at a glance

/** Hides columns, and keeps some in sight while the others scroll. */
export function ColumnsPopover({ tab, result }: ToolProps) {
  const columns = useToolColumns({ tab, result })
  // Stands after the hook, since hooks must run in the same order on every render.
  if (columns.length === 0) return null
  const { hiddenColumns, stickyColumns } = tab
  const total = columns.length
  // This relies on hiddenColumns holding names of these columns and no others. With 12 columns and
  // 3 hidden, the button reads 9/12.
  const visible = total - hiddenColumns.size
  const pinned = stickyColumns.size
  // Either change marks the button, so that hidden columns are noticed while the popover is
  // closed.
  const isChanged = visible < total || pinned > 0
  // Read without subscribing, because just the actions are taken from it; the sets come in with
  // the tab.
  const session = useSession.getState()
  return (
    <ToolPopover
      label="Columns"
      title={isChanged ? `Columns — ${visible}/${total} visible, ${pinned} pinned` : 'Columns'}
      icon={<Columns3 />}
      state={
        isChanged && (
          <>
            {visible < total && `${visible}/${total}`}
            {pinned > 0 && <Pin className="size-3" />}
          </>
        )
      }
      className="w-105"
      heading={`Columns (${visible} visible · ${pinned} pinned)`}
      actions={
        <>
          {pinned > 0 && (
            <Action title="Unpin all" onClick={session.clearStickyColumns}>
              Unpin all
            </Action>
          )}
          {visible > 0 && (
            <Action
              title="Hide every column"
              onClick={() => session.setHiddenColumns(new Set(columns.map(({ name }) => name)))}
            >
              <EyeOff /> Hide all
            </Action>
          )}
          {visible < total && (
            <Action title="Show all" onClick={session.showAllColumns}>
              <Eye /> Show all
            </Action>
          )}
        </>
      }
    >
      <SearchList
        label="Columns"
        {...(total >= SEARCHED_FROM && { placeholder: 'Search columns…' })}
        items={columns}
        textOf={({ name, type }) => `${name} ${type}`}
        search={namedFirst}
        empty="No matching column"
        maxHeight={400}
        titleOf={({ name }) => (hiddenColumns.has(name) ? 'Show column' : 'Hide column')}
        isChosen={({ name }) => !hiddenColumns.has(name)}
        onChoose={({ name }) => session.toggleColumnHidden(name)}
      >
        {(column, isHighlighted) => {
          // The two sets are independent, so a column can be hidden and pinned at once, and hiding
          // it here does not unpin it.
          const isHidden = hiddenColumns.has(column.name)
          const isPinned = stickyColumns.has(column.name)
          // The pin shows what a press will do, unlike the eye, which shows the present state: a
          // pinned column has the crossed-out pin.
          const PinIcon = isPinned ? PinOff : Pin
          return (
            <>
              {isHidden ? <EyeOff /> : <Eye />}
              <span
                className={cn('min-w-0 flex-auto truncate font-medium', isHidden && 'line-through')}
              >
                {shownName(column)}
              </span>
              <OptionDetail>{column.type}</OptionDetail>
              <OptionButton
                label={isPinned ? 'Unpin column' : 'Pin column'}
                title={isPinned ? 'Unpin column' : 'Pin column (sticky left)'}
                isPressed={isPinned}
                isHighlighted={isHighlighted}
                onPress={() => session.toggleStickyColumn(column.name)}
                className={cn(
                  '-mr-1 flex size-5 items-center justify-center rounded-xs outline-none focus-visible:shadow-focus',
                  !isPinned && 'opacity-45',
                )}
              >
                <PinIcon className="size-3" />
              </OptionButton>
            </>
          )
        }}
      </SearchList>
    </ToolPopover>
  )
}

/**
 * The small button of the bulk actions. Its children arrive through the spread props.
 */
function Action(props: { title: string; onClick: () => void; children: ReactNode }) {
  return <Button type="button" variant="ghost" size="xs" {...props} />
}
