/*
 * Draws the head and foot that the tools of the rail put around their content. The head takes a
 * title, an optional hint and the tool's own actions, and its close button writes to the session
 * store, so a tool passes no close handler.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { useSession } from '../../store/use-session'
import { Badge } from '../../ui/badge'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'

export interface PanelHeaderProps {
  title: string
  /**
   * With a hint the title keeps its full width and the hint is cut when space runs out. Without
   * one the title itself is cut. Both carry a tooltip with the whole text.
   */
  hint?: string
  icon?: ReactNode
  children?: ReactNode // its actions
}

/** The head of a tool in the rail. Closing it leads back to the details. */
export function PanelHeader({ title, hint, icon, children }: PanelHeaderProps) {
  const setMode = useSession((session) => session.setRightPanelMode)
  return (
    <div className="flex h-9 shrink-0 items-center gap-1.5 border-b border-line pr-2 pl-3">
      {icon}
      <h2
        title={title}
        className={cn('truncate font-semibold', hint === undefined ? 'min-w-0' : 'shrink-0')}
      >
        {title}
      </h2>
      {hint !== undefined && (
        <Badge title={hint} className="block min-w-0 shrink truncate font-mono leading-4.5">
          {hint}
        </Badge>
      )}
      <span className="flex-1" />
      {children}
      <IconButton
        variant="plain"
        label="Close panel"
        title="Close"
        onClick={() => setMode('details')}
      >
        <X />
      </IconButton>
    </div>
  )
}

/**
 * It does not shrink, so a long list above scrolls instead of pushing it out.
 */
export function PanelFooter({ children }: { children: ReactNode }) {
  return (
    <p className="shrink-0 border-t border-line px-3 py-2 text-12 text-fg-2 select-text">
      {children}
    </p>
  )
}
