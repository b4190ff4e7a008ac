/*
 * Draws one entry of the full history: time, connection and outcome, then the beginning of the
 * statement and, after a failed run, the error. A click on it reuses the entry, and two buttons
 * that appear on hover or focus save or delete it. The row keeps no state for naming. When the
 * parent passes a `name`, an input opens, and what is typed there goes out through `actions` and
 * comes back as the next `name`.
 */
import { Bookmark, Trash2 } from 'lucide-react'
import { memo, type KeyboardEvent } from 'react'
import type { HistoryEntry } from '../../../shared/history/query-history'
import { useShownError } from '../../store/presentation/use-shown-error'
import { Badge } from '../../ui/badge'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { outcomeOf } from './outcome'
import { preview } from './statement-text'

/**
 * One formatter serves all rows, as creating one for each would be slow.
 */
const dateTime = new Intl.DateTimeFormat(undefined, { dateStyle: 'medium', timeStyle: 'medium' })

/** The same object at every render, so that typing into one row does not render the others. */
export interface HistoryRowActions {
  reuse(entry: HistoryEntry): void
  delete(entry: HistoryEntry): void
  startNaming(entry: HistoryEntry): void
  setName(name: string): void
  saveNamed(entry: HistoryEntry, name: string): void
  stopNaming(): void
}

export interface HistoryRowProps {
  entry: HistoryEntry
  connection: string
  name: string | null // typed so far; null while it is not being saved
  actions: HistoryRowActions
}

/**
 * `memo` compares the props by identity. Equal strings count as unchanged, but `entry` and
 * `actions` must be the same objects, or the row renders with its parent each time.
 */
export const HistoryRow = memo(function HistoryRow({
  entry,
  connection,
  name,
  actions,
}: HistoryRowProps) {
  const { sql, error, executedAt } = entry
  const shownError = useShownError()

  function endWithKeys(event: KeyboardEvent) {
    // While text is being composed, as with Japanese input, Enter accepts the composition and
    // Escape may cancel it. Neither should save or close the row then.
    if (event.nativeEvent.isComposing) return
    // Keys arrive only from the input, which exists while `name` is a string. The fallback is
    // there for the type.
    if (event.key === 'Enter') actions.saveNamed(entry, name ?? '')
    else if (event.key === 'Escape') actions.stopNaming()
    else return
    // Only Enter and Escape get this far. Other keys have returned and keep their usual effect in
    // the input.
    event.preventDefault()
  }

  // The two icon buttons lie over the main button and not inside it, since buttons must not be
  // nested, and its right padding keeps the text clear of them. They are transparent and not
  // removed, so that the keyboard can still reach them. A row that was never laid out counts as
  // 58px high, and afterwards the browser uses its last known height.
  return (
    // Rows out of sight are not laid out, which is most of what a list of 500 would cost.
    <article className="group relative border-b border-line-soft [contain-intrinsic-size:auto_58px] [content-visibility:auto] hover:bg-hover">
      <button
        type="button"
        title="Open in a new SQL tab"
        onClick={() => actions.reuse(entry)}
        className="flex w-full flex-col gap-1 py-2 pr-20 pl-4 text-left outline-none focus-visible:shadow-focus"
      >
        <span className="flex items-center gap-2 text-12 text-fg-2 tabular-nums">
          {dateTime.format(executedAt)}
          <Badge className="block max-w-60 truncate leading-4.5">{connection}</Badge>
          {error === null ? outcomeOf(entry) : <span className="text-danger-text">Error</span>}
        </span>
        <span className="line-clamp-3 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap">
          {preview(sql)}
        </span>
        {error !== null && (
          <span className="line-clamp-3 text-12 wrap-anywhere whitespace-pre-line text-danger-text">
            {shownError(error)}
          </span>
        )}
      </button>
      <div className="absolute top-1.5 right-3 flex gap-0.5 opacity-0 group-hover:opacity-100 focus-within:opacity-100">
        <IconButton
          variant="plain"
          label="Save as snippet"
          onClick={() => actions.startNaming(entry)}
        >
          <Bookmark />
        </IconButton>
        <IconButton
          variant="plain"
          label="Delete from history"
          onClick={() => actions.delete(entry)}
        >
          <Trash2 />
        </IconButton>
      </div>
      {name !== null && (
        <div className="flex max-w-120 items-center gap-2 pb-2.5 pl-4">
          <Input
            autoFocus
            value={name}
            placeholder="Snippet name…"
            aria-label="Snippet name"
            autoComplete="off"
            spellCheck={false}
            onFocus={({ target }) => target.select()}
            onChange={({ target }) => actions.setName(target.value)}
            onKeyDown={endWithKeys}
          />
          <Button
            type="button"
            size="sm"
            disabled={!name.trim()}
            onClick={() => actions.saveNamed(entry, name)}
          >
            Save
          </Button>
          <Button type="button" variant="ghost" size="sm" onClick={actions.stopNaming}>
            Cancel
          </Button>
        </div>
      )}
    </article>
  )
})
