/*
 * Draws a strip with an optional filter field, the caller's own controls and a refresh button. It
 * keeps no state: the filter text and the loading flag come in as props, and changes go back
 * through the callbacks.
 */
import { RefreshCw } from 'lucide-react'
import type { ReactNode } from 'react'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { SidebarSearch } from '../../ui/sidebar-search'
import { Strip } from '../../ui/strip'

export interface SectionBarProps {
  filter?: string
  onFilter?: (filter: string) => void // without it, there is nothing to search in
  /**
   * Turns the refresh icon and disables its button, so no second reading is started from here
   * meanwhile.
   */
  isLoading: boolean
  onRefresh: () => void
  children: ReactNode
}

/** The strip above a list of the cluster. */
export function SectionBar({
  filter = '',
  onFilter,
  isLoading,
  onRefresh,
  children,
}: SectionBarProps) {
  return (
    <Strip className={cn('gap-2 bg-background', !onFilter && 'pl-4')}>
      {onFilter && (
        <SidebarSearch
          value={filter}
          onChange={onFilter}
          placeholder="Filter…"
          ariaLabel="Filter rows"
          className="max-w-60 min-w-24"
        />
      )}
      {children}
      <IconButton variant="plain" label="Refresh" disabled={isLoading} onClick={onRefresh}>
        <RefreshCw className={cn(isLoading && 'animate-spin')} />
      </IconButton>
    </Strip>
  )
}
