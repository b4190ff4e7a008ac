import { ChevronRight } from 'lucide-react'
import { cn } from '../../ui/cn'

interface JsonFoldButtonProps {
  readonly isOpen: boolean
  readonly onToggle: () => void
  readonly count: number // of members
  readonly isArray: boolean
}

/** Opens and closes a list or a record in a tree of a document. */
export function JsonFoldButton({ isOpen, onToggle, count, isArray }: JsonFoldButtonProps) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="inline-flex items-center gap-1 rounded-xs pr-1 text-fg-2 outline-none hover:text-fg focus-visible:shadow-focus"
    >
      <ChevronRight className={cn('size-3', isOpen && 'rotate-90')} />
      {isArray ? `[${count}]` : `{${count}}`}
    </button>
  )
}
