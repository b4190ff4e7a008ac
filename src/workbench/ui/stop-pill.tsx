import { Square } from 'lucide-react'
import { Pill } from './pill'

export interface StopPillProps {
  label: string // what it stops
  text?: string
  title?: string
  onStop: () => void
}

/** Takes the place of "Run" while it runs. A double click there, or an Enter held down, does not press it. */
export function StopPill({ label, text = 'Stop', title, onStop }: StopPillProps) {
  return (
    <Pill
      aria-label={label}
      title={title}
      onClick={({ detail }) => detail < 2 && onStop()}
      onKeyDown={(event) => event.repeat && event.key === 'Enter' && event.preventDefault()}
    >
      <Square className="size-3 fill-current" /> {text}
    </Pill>
  )
}
