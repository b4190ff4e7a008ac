import { Switch as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/** For what takes effect at once; a choice that waits for a button is a `Checkbox`. */
export function Switch({ className, ...control }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      className={cn(
        'inline-flex h-4 w-7 shrink-0 items-center rounded-pill bg-control-active p-0.5 transition-colors duration-(--dur-fast)',
        'outline-none focus-visible:shadow-focus disabled:cursor-not-allowed disabled:opacity-40',
        'data-[state=checked]:bg-accent-fill',
        className,
      )}
      {...control}
    >
      <Primitive.Thumb className="size-3 rounded-pill bg-white shadow-[0_1px_2px_rgb(0_0_0/0.25)] transition-transform duration-(--dur-fast) data-[state=checked]:translate-x-3" />
    </Primitive.Root>
  )
}
