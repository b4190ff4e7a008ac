import { ChevronDown, ChevronUp, Replace, X } from 'lucide-react'
import {
  useEffect,
  useEffectEvent,
  useRef,
  useState,
  type KeyboardEvent,
  type RefObject,
} from 'react'
import { kbd } from '../ui/shortcut'
import { cn } from '../ui/cn'
import { IconButton } from '../ui/icon-button'
import type { GridFind } from './use-grid-find'

/**
 * The field that finds a text in the grid. It lies over the rows, so that opening it moves nothing, and goes to
 * the other end when it hides the match that it reports.
 */
export function FindBar({
  find,
  field,
  matchElement,
  showMatch,
  onReplace,
}: {
  find: GridFind
  matchElement: () => HTMLElement | undefined // of the match that it reports, while that is drawn
  showMatch: () => void
  field: RefObject<HTMLInputElement | null>
  onReplace?: () => void // without it, replacing is not offered
}) {
  const { query, count, current, setQuery, step, close } = find
  const bar = useRef<HTMLDivElement>(null)
  const [isAtBottom, setAtBottom] = useState(false)

  const leaveMatch = useEffectEvent(() => {
    const match = matchElement()?.getBoundingClientRect()
    const own = bar.current?.getBoundingClientRect()
    if (!match || !own) return
    const isCovered = match.right > own.left && match.top < own.bottom && match.bottom > own.top
    if (isCovered) setAtBottom(!isAtBottom)
  })
  // Typing selects nothing, but one sees what it has found.
  const showFirst = useEffectEvent(showMatch)
  useEffect(() => showFirst(), [query])
  useEffect(() => {
    const frame = requestAnimationFrame(() => leaveMatch()) // once the grid has scrolled to the match
    return () => cancelAnimationFrame(frame)
  }, [query, current, count])

  function useKey(event: KeyboardEvent) {
    if (event.key === 'Enter') step(event.shiftKey ? -1 : 1)
    else if (event.key === 'Escape') close()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    // At the bottom it stays above the notes below the rows.
    <div className={cn(isAtBottom && 'relative')}>
      <div
        ref={bar}
        role="search"
        className={cn(
          'absolute right-4 z-30 flex h-8.5 items-center gap-1 rounded-md bg-raised pr-1 pl-2 shadow-popover',
          isAtBottom ? 'bottom-4' : 'top-8',
        )}
      >
        <input
          ref={field}
          autoFocus
          aria-label="Find in results"
          placeholder="Find in results…"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          onKeyDown={useKey}
          className="h-6 w-44 min-w-0 bg-transparent text-13 outline-none placeholder:text-fg-3"
        />
        <span
          role="status"
          className="min-w-8 text-right text-12 whitespace-nowrap text-fg-2 tabular-nums"
        >
          {/* The rows of other pages are not searched. */}
          {query.trim() && (count === 0 ? '0 on this page' : `${current + 1}/${count}`)}
        </span>
        <IconButton
          variant="plain"
          label="Previous match"
          title="Previous match (Shift+Enter)"
          disabled={count === 0}
          onClick={() => step(-1)}
        >
          <ChevronUp />
        </IconButton>
        <IconButton
          variant="plain"
          label="Next match"
          title="Next match (Enter)"
          disabled={count === 0}
          onClick={() => step(1)}
        >
          <ChevronDown />
        </IconButton>
        {onReplace && (
          <IconButton
            variant="plain"
            label="Find and replace"
            title={`Find & replace… (${kbd('⇧H')})`}
            onClick={onReplace}
          >
            <Replace />
          </IconButton>
        )}
        <IconButton variant="plain" label="Close search" title="Close (Esc)" onClick={close}>
          <X />
        </IconButton>
      </div>
    </div>
  )
}
