import { RefreshCw } from 'lucide-react'
import { cn } from './cn'
import { IconButton } from './icon-button'

export interface RefreshButtonProps {
  label: string
  isLoading: boolean
  onClick: () => void
}

/** Reads a view again. While that is under way it does nothing, but keeps the focus, as a disabled button would not. */
export function RefreshButton({ label, isLoading, onClick }: RefreshButtonProps) {
  return (
    <IconButton
      variant="plain"
      label={label}
      aria-disabled={isLoading}
      onClick={() => isLoading || onClick()}
      className="aria-disabled:opacity-40"
    >
      <RefreshCw className={cn(isLoading && 'animate-spin')} />
    </IconButton>
  )
}
