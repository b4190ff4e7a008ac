import type { ComponentProps } from 'react'
import { cn } from './cn'
import { fieldLook } from './field-look'

/** Values that a server reads are in monospace: add `font-mono`. */
export function Input({ className, type = 'text', ...input }: ComponentProps<'input'>) {
  return (
    <input
      type={type}
      className={cn(fieldLook, 'h-6.5 w-full min-w-0 px-2', className)}
      {...input}
    />
  )
}
