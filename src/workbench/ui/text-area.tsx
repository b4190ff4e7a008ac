import type { ComponentProps } from 'react'
import { cn } from './cn'
import { fieldLook } from './field-look'

export function TextArea({ className, ...area }: ComponentProps<'textarea'>) {
  return (
    <textarea
      spellCheck={false}
      className={cn(
        fieldLook,
        'block w-full min-w-0 px-2 py-1.25 font-mono text-12/4.5',
        className,
      )}
      {...area}
    />
  )
}
