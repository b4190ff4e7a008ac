import { ChevronDown, ChevronUp, Replace, X } from 'lucide-react'
import type { KeyboardEvent, RefObject } from 'react'
import { kbd } from '../ui/shortcut'
import { IconButton } from '../ui/icon-button'
import type { GridFind } from './use-grid-find'

/** The field that finds a text in the grid. It lies over the rows, so that opening it moves nothing. */
export function FindBar({
  find,
  field,
  onReplace,
}: {
  find: GridFind
  field: RefObject<HTMLInputElement | null>
  onReplace?: () => void // without it, replacing is not offered
}) {
  const { query, count, current, setQuery, step, close } = find

  function useKey(event: KeyboardEvent) {
    if (event.key === 'Enter') step(event.shiftKey ? -1 : 1)
    else if (event.key === 'Escape') close()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div
      role="search"
      className="absolute top-8 right-4 z-30 flex h-8.5 items-center gap-1 rounded-md bg-raised pr-1 pl-2 shadow-popover"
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
  )
}
