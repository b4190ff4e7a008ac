import { Label as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export function Label({ className, ...label }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn('text-13 font-medium peer-disabled:opacity-40', className)}
      {...label}
    />
  )
}
