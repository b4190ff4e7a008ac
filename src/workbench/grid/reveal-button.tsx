import { Eye } from 'lucide-react'
import { cn } from '../ui/cn'

/** The button at the right end of a masked cell, which shows its value. */
export function RevealButton({ column, onReveal }: { column: string; onReveal: () => void }) {
  return (
    <button
      type="button"
      tabIndex={-1}
      aria-label={`Reveal ${column} for 10 seconds`}
      title="Reveal for 10 seconds"
      onClick={onReveal}
      className={cn(
        'absolute top-0.5 right-1 flex size-5 items-center justify-center rounded-xs text-fg-3',
        'outline-none hover:bg-control hover:text-fg focus-visible:shadow-focus',
      )}
    >
      <Eye className="size-3" />
    </button>
  )
}
