import type { ComponentProps, ReactNode } from 'react'
import { cn } from '../ui/cn'
import { Pill } from '../ui/pill'

export interface ViewActionProps extends ComponentProps<'button'> {
  icon: ReactNode
  label: string
}

/** A button in the toolbar of a view with `@container/view`. Where that is narrow, only its icon shows. */
export function ViewAction({ icon, label, className, children, ...button }: ViewActionProps) {
  return (
    <Pill title={label} className={cn('@max-[560px]/view:px-1.25', className)} {...button}>
      {icon} <span className="@max-[560px]/view:sr-only">{label}</span> {children}
    </Pill>
  )
}
