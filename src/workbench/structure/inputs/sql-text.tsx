import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'

export interface SqlTextProps {
  sql: string // exactly what would run
  error: string | null // why there is no SQL
  emptyText?: string
}

/** What a form is about to run. */
export function SqlText({ sql, error, emptyText = 'No changes.' }: SqlTextProps) {
  const isEmpty = sql.trim() === ''
  return (
    <CodeBlock
      role={error === null ? 'region' : 'alert'}
      aria-label="SQL preview"
      className={cn(
        'overflow-y-auto',
        error !== null ? 'text-danger-text' : isEmpty && 'text-fg-2',
      )}
    >
      {error ?? (isEmpty ? emptyText : sql)}
    </CodeBlock>
  )
}
