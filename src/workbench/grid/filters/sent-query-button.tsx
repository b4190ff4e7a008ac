/*
 * Draws a button that opens a popover with the SQL text of the current view and a way to copy it.
 */
import { Code, Copy } from 'lucide-react'
import { withoutServerNames } from '../../../shared/engines/server-operator'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'

/** The query behind the rows, with placeholders where the values go. */
export function SentQueryButton({ sql: sent }: { sql: string }) {
  // Both the display and the copy use this text and not the one passed in, so what is pasted
  // equals what was read. An empty text is displayed as a dash but copied as an empty string. If
  // the clipboard refuses, the error is dropped and nothing is reported.
  const sql = withoutServerNames(sent)
  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Show the query for these filters">
          <Code />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-115 max-w-[90vw] p-0" aria-label="Query">
        <header className="flex h-9 items-center justify-between border-b border-line pr-2 pl-3.5">
          <h2 className="text-12 font-semibold">Query sent for this view</h2>
          <Button
            type="button"
            variant="ghost"
            size="xs"
            onClick={() => void navigator.clipboard.writeText(sql).catch(() => {})}
          >
            <Copy /> Copy
          </Button>
        </header>
        <pre className="max-h-65 overflow-auto px-3.5 py-2.5 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap select-text">
          {sql || '—'}
        </pre>
      </PopoverContent>
    </Popover>
  )
}
