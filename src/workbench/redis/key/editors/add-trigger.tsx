import type { ReactNode } from 'react'
import { Pill } from '../../../ui/pill'
import { PopoverTrigger } from '../../../ui/popover'

/** The button in the key's toolbar. In a narrow window only its icon is left. */
export function AddTrigger({
  label,
  title,
  icon,
}: {
  label: string
  title: string
  icon: ReactNode
}) {
  return (
    <PopoverTrigger asChild>
      <Pill title={title} className="@max-[560px]/key:px-1.25">
        {icon} <span className="@max-[560px]/key:sr-only">{label}</span>
      </Pill>
    </PopoverTrigger>
  )
}
