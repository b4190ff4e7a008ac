import type { ComponentProps } from 'react'
import { cn } from './cn'
import { LongText } from './long-text'

/** What the server said or will read, in its own words and lines. */
export function CodeBlock({ className, children, ...block }: ComponentProps<'pre'>) {
  return (
    <pre
      className={cn(
        'rounded-sm bg-control px-2.5 py-2 font-mono text-12/4.5 wrap-anywhere whitespace-pre-wrap select-text',
        className,
      )}
      {...block}
    >
      <LongText mostChars={50_000}>{children}</LongText>
    </pre>
  )
}
