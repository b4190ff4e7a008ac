/*
 * Draws Radix's checkbox in the look of this interface. Radix publishes the state as `data-state`,
 * from which the classes choose the fill and the icon.
 */
import { Check, Minus } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'
import { cn } from './cn'

/** `onCheckedChange` may report 'indeterminate'; anything but true counts as off. */
export function Checkbox({ className, ...box }: ComponentProps<typeof Primitive.Root>) {
  // The icons read the state of the root through `group`: when it is 'indeterminate', the check
  // hides and the minus shows. A caller's `className` is merged last, so it wins over these
  // classes.
  return (
    <Primitive.Root
      className={cn(
        'group inline-flex size-3.5 shrink-0 items-center justify-center rounded-xs bg-field inset-ring inset-ring-line-strong',
        'outline-none focus-visible:shadow-focus disabled:cursor-not-allowed disabled:opacity-40',
        'data-[state=checked]:bg-accent-fill data-[state=checked]:inset-ring-transparent',
        'data-[state=indeterminate]:bg-accent-fill data-[state=indeterminate]:inset-ring-transparent',
        className,
      )}
      {...box}
    >
      <Primitive.Indicator className="text-white">
        <Check className="size-2.5 stroke-[1.5px] group-data-[state=indeterminate]:hidden" />
        <Minus className="hidden size-2.5 stroke-[1.5px] group-data-[state=indeterminate]:block" />
      </Primitive.Indicator>
    </Primitive.Root>
  )
}
