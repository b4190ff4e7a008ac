/*
 * Draws a text field with a list of suggestions below it, driven by mouse and keyboard. Focus,
 * typing or an arrow key opens the list, and opening it starts one load of the column's values;
 * typing then only narrows what was loaded. Closing also discards an answer that is still on its
 * way. The typed text belongs to the parent, while this component holds just the open state, the
 * highlighted index and the timer that closes the list after the field loses focus.
 */
import { useId, useRef, useState, type KeyboardEvent } from 'react'
import { useColumnValues } from './use-column-values'
import { arrowTarget } from '../../ui/arrow-target'
import { cn } from '../../ui/cn'
import { Input } from '../../ui/input'
import { Spinner } from '../../ui/spinner'
import { filterSuggestions } from '../../store/tables/filter-values'

/**
 * How long the list outlives the focus. If the field is focused again within this time, openList
 * cancels the closing.
 */
const CLOSE_DELAY_MS = 120

export interface FilterValueProps {
  value: string
  placeholder?: string
  'aria-label': string
  onChange: (value: string) => void
  onEnter: () => void
}

export interface ValueAutocompleteProps extends FilterValueProps {
  column: string
  /**
   * Called for a value picked from the list, apart from onChange, so that the parent can treat it
   * differently from typed text.
   */
  onChoose: (value: string) => void
}

/** A field for a value, which suggests values that the column holds. */
export function ValueAutocomplete({
  column,
  value,
  onChange,
  onChoose,
  onEnter,
  ...field
}: ValueAutocompleteProps) {
  const id = useId()
  const input = useRef<HTMLInputElement>(null)
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [open, setOpen] = useState(false)
  // Index into the suggestions; -1 means that none is highlighted, so Enter has nothing to pick.
  const [highlighted, setHighlighted] = useState(-1)
  const { values, isLoading, load, drop } = useColumnValues(column)
  const suggestions = filterSuggestions(values, value)

  function openList(): void {
    // Comes before the check for an open list, because a pending timer would otherwise close a
    // list that is still in use.
    clearTimeout(closing.current)
    // Called on every keystroke, so without this each one would start another load and clear the
    // highlight.
    if (open) return
    setOpen(true)
    setHighlighted(-1)
    void load()
  }

  function closeList(): void {
    setOpen(false)
    drop()
  }

  function choose(chosen: string): void {
    onChoose(chosen)
    closeList()
    input.current?.focus()
  }

  function useKey(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return
    // Escape with a closed list falls through to the last branch and is not prevented, so the
    // surrounding popover can close on it.
    if (event.key === 'Escape' && open) closeList()
    else if (event.key === 'Enter') {
      // Enter picks the highlighted suggestion if there is one. Otherwise, with "ab" typed and
      // "abc" suggested first, it only closes the list and a second Enter submits. If the first
      // suggestion is "ab" itself, or there are none, it submits at once.
      const chosen = open ? suggestions[highlighted] : undefined
      if (chosen !== undefined) choose(chosen)
      else if (open && suggestions.length > 0 && suggestions[0] !== value) closeList()
      else onEnter()
    } else if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
      openList()
      const keys = ['ArrowUp', 'ArrowDown'] as const
      // Has to follow openList, which sets the highlight to -1 when it opens: the later update
      // wins.
      setHighlighted(arrowTarget(event.key, [...keys], highlighted, suggestions.length) ?? -1)
    } else return
    event.preventDefault()
  }

  return (
    <div className="relative min-w-0 flex-1">
      <Input
        placeholder="value"
        {...field}
        ref={input}
        role="combobox"
        aria-expanded={open}
        aria-controls={id}
        aria-activedescendant={open && highlighted >= 0 ? `${id}-${highlighted}` : undefined}
        autoComplete="off"
        spellCheck={false}
        value={value}
        className="font-mono"
        onChange={(event) => {
          // The highlight is cleared with each change, since the same index could point to another
          // suggestion once the list is narrowed.
          onChange(event.target.value)
          setHighlighted(-1)
          openList()
        }}
        onFocus={openList}
        onBlur={() => {
          closing.current = setTimeout(closeList, CLOSE_DELAY_MS)
        }}
        onKeyDown={useKey}
      />
      {open && (
        <div
          id={id}
          role={suggestions.length > 0 ? 'listbox' : 'status'}
          aria-label="Values"
          tabIndex={-1} // otherwise Tab would stop at the scrolling list, which closes then
          onMouseDown={(event) => event.preventDefault()} // the field keeps the focus
          // Over what is below, which would otherwise move when the values arrive.
          className="absolute inset-x-0 top-full z-10 mt-1 max-h-50 overflow-auto rounded-md bg-raised p-1 shadow-popover"
        >
          {suggestions.length === 0 && (
            <p className="flex items-center gap-1.5 px-2 py-0.5 text-12 text-fg-2">
              {isLoading ? (
                <>
                  <Spinner /> looking up values…
                </>
              ) : (
                'no suggestions'
              )}
            </p>
          )}
          {suggestions.map((suggestion, index) => (
            <div
              key={suggestion}
              id={`${id}-${index}`}
              role="option"
              aria-selected={index === highlighted}
              onPointerMove={() => setHighlighted(index)}
              onClick={() => choose(suggestion)}
              className={cn(
                'h-5.5 truncate rounded-xs px-2 font-mono text-12/5.5 whitespace-pre',
                index === highlighted && 'bg-accent-fill text-white',
              )}
            >
              {suggestion.trim() === '' ? `'${suggestion}'` : suggestion}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
