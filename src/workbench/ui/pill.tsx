import { ChevronDown } from 'lucide-react'
import type { ComponentProps, ReactNode } from 'react'
import { Button } from './button'
import { cn } from './cn'

export function Pill(button: ComponentProps<'button'>) {
  return <Button type="button" size="pill" {...button} />
}

/** The half of a split pill that opens its menu. It shows no words, so give it an `aria-label`. */
export function PillChevron({ className, ...button }: ComponentProps<'button'>) {
  return (
    <Pill className={cn('w-5.5 rounded-l-none px-0', className)} {...button}>
      <ChevronDown className="size-3" />
    </Pill>
  )
}

/** An action and its menu: a `Pill` and a `PillChevron` joined into one. */
export function SplitPill({ children }: { children: ReactNode }) {
  return (
    <span className="inline-flex shrink-0 gap-px [&>:first-child]:rounded-r-none">{children}</span>
  )
}
