// One subject of the health screen at a glance.

import type { ReactNode } from 'react'
import { cn } from '../../ui/cn'
import { Spinner } from '../../ui/spinner'
import type { HealthStatus } from './health-result'
import { StatusDot } from './status-dot'

export interface TileState {
  readonly status: HealthStatus
  readonly summary: string
}

export interface HealthTileProps {
  label: string
  state: TileState | undefined // undefined while its checks have not all reported
  onClick?: () => void // shows where the details are; without it the tile is no stop for the keyboard
}

export function HealthTile({ label, state, onClick }: HealthTileProps) {
  const summary = state?.summary ?? 'Checking…'
  const title = `${label}: ${summary}`
  const className = cn(
    'flex min-w-0 flex-col gap-0.5 rounded-sm border-l-3 bg-control px-2.5 py-1.5 text-left low:py-1',
    onClick && 'outline-none hover:bg-control-hover focus-visible:shadow-focus',
    state ? EDGE[state.status] : EDGE.unknown,
  )
  const content = (
    <>
      <span className="flex w-full items-center gap-1.5 text-12 text-fg-2">
        {state ? <StatusDot status={state.status} /> : <Spinner className="size-2.5 shrink-0" />}
        <span className="truncate">{label}</span>
      </span>
      <span className="line-clamp-2 w-full font-medium wrap-anywhere tabular-nums">{summary}</span>
    </>
  )
  if (!onClick)
    return (
      <div title={title} className={className}>
        {content}
      </div>
    )
  return (
    <button type="button" title={title} className={className} onClick={onClick}>
      {content}
    </button>
  )
}

const EDGE: Readonly<Record<HealthStatus, string>> = {
  ok: 'border-success',
  warn: 'border-warning',
  crit: 'border-danger',
  unknown: 'border-fg-3',
}

export interface TileStripProps {
  children: ReactNode
  wide?: boolean // for a few tiles with long texts
}

export function TileStrip({ children, wide = false }: TileStripProps) {
  return (
    <div
      className={cn(
        // The tiles scroll by themselves only in a window that is far too low for them.
        'grid max-h-[45vh] shrink-0 gap-2 overflow-y-auto px-4 py-3 low:gap-1.5 low:py-2',
        wide
          ? 'grid-cols-[repeat(auto-fill,minmax(250px,1fr))]'
          : 'grid-cols-[repeat(auto-fill,minmax(200px,1fr))]',
      )}
    >
      {children}
    </div>
  )
}
