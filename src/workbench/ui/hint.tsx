import type { ComponentProps } from 'react'
import { cn } from './cn'

export function Hint({ className, ...line }: ComponentProps<'p'>) {
  return <p className={cn('text-12 text-fg-2', className)} {...line} />
}
