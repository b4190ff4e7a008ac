/*
 * Shows a text in a scrollable block that can take the focus, and cuts a very long one until the
 * user asks for the rest. The cut affects only what is drawn: the strip below still counts the
 * whole text.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Strip } from '../../ui/strip'

const FIRST_CHARS = 100_000 // the browser takes seconds to lay out a long line of more

/** Shows a text from the database, which can be selected and scrolled. */
export function ElementText({
  isWrapped = true,
  children: text,
}: {
  isWrapped?: boolean
  children: string
}) {
  // Belongs to the mounted component and not to the text, so it stays true if another text is
  // passed in later.
  const [showsAll, setShowsAll] = useState(false)
  // A text of exactly 100,000 characters is shown whole; one of 250,000 is cut to its first
  // 100,000.
  const isCut = text.length > FIRST_CHARS && !showsAll
  return (
    <>
      <pre
        tabIndex={0}
        data-work=""
        className={cn(
          'min-h-0 flex-1 overflow-auto px-4 py-3 font-mono text-13/5 outline-none select-text',
          'focus-visible:outline-1 focus-visible:-outline-offset-1 focus-visible:outline-accent focus-visible:outline-solid',
          isWrapped ? 'break-all whitespace-pre-wrap' : 'whitespace-pre',
        )}
      >
        {isCut ? text.slice(0, FIRST_CHARS) : text}
      </pre>
      {isCut && (
        <Strip footer className="gap-3 px-4 text-12 text-fg-2">
          The first {FIRST_CHARS.toLocaleString()} of {text.length.toLocaleString()} characters.
          <Button
            type="button"
            variant="link"
            className="text-12"
            onClick={() => setShowsAll(true)}
          >
            Show all
          </Button>
        </Strip>
      )}
    </>
  )
}
