import type { ComponentProps } from 'react'
import { cn } from './cn'
import { LongText } from './long-text'

/** What is wrong with a field, below it. The field names it with `aria-describedby`. */
export function FieldError({ className, children, ...line }: ComponentProps<'p'>) {
  return (
    <p role="alert" className={cn('text-12 text-danger-text select-text', className)} {...line}>
      <LongText>{children}</LongText>
    </p>
  )
}
