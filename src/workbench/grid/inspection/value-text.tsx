import { useState, type ComponentProps } from 'react'
import { cn } from '../../ui/cn'
import type { CellText } from '../cell-display'

export interface ValueTextProps {
  readonly text: CellText
  readonly longestWrapped: number
  readonly unwrappedClassName: string
}

/** Shows a value as text, or a word for NULL and for an empty text. A short line wraps; anything else scrolls. */
export function ValueText({ text, longestWrapped, unwrappedClassName }: ValueTextProps) {
  if (text === null || text === undefined) {
    return <span className="font-mono text-null">{String(text)}</span>
  }
  if (text === '') return <span className="text-fg-2">(empty string)</span>
  const wraps = text.length <= longestWrapped && !text.includes('\n')
  return (
    <pre
      className={cn(
        'font-mono text-13/5 select-text',
        wraps ? 'wrap-anywhere whitespace-pre-wrap' : ['whitespace-pre', unwrappedClassName],
      )}
    >
      <LongValue text={text} />
    </pre>
  )
}

const FIRST_CHARS = 50_000 // setting megabytes of letters would hold up the page for seconds

/** Shows the beginning of a text, with a button for more. */
export function LongValue({ text }: { text: string }) {
  const [shown, setShown] = useState(FIRST_CHARS)
  if (text.length <= shown) return text
  return (
    <>
      {text.slice(0, shown)}
      <MoreButton onClick={() => setShown(shown * 4)}>
        {(text.length - shown).toLocaleString()} more chars
      </MoreButton>
    </>
  )
}

export function MoreButton(button: Pick<ComponentProps<'button'>, 'onClick' | 'children'>) {
  return (
    <button
      type="button"
      className="block rounded-xs text-accent-text outline-none select-none hover:underline focus-visible:shadow-focus"
      {...button}
    />
  )
}
