import { Label as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

export function Label({ className, ...label }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn(
        'text-13 font-medium group-has-disabled/field:opacity-40 peer-disabled:opacity-40',
        className,
      )}
      {...label}
    />
  )
}

/** A checkbox or a switch with its words: `<ChoiceLabel><Checkbox /> Wrap long lines</ChoiceLabel>` */
export function ChoiceLabel({ className, ...label }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn(
        'inline-flex items-center gap-2 text-13 *:disabled:opacity-100 has-disabled:opacity-40',
        className,
      )}
      {...label}
    />
  )
}
