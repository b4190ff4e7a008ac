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
  onClick?: () => void // shows where the details are
}

export function HealthTile({ label, state, onClick }: HealthTileProps) {
  const summary = state?.summary ?? 'Checking…'
  return (
    <button
      type="button"
      title={`${label}: ${summary}`}
      onClick={onClick}
      className={cn(
        'flex min-w-0 flex-col gap-0.5 rounded-sm border-l-3 bg-control px-2.5 py-1.5 text-left',
        'outline-none focus-visible:shadow-focus',
        onClick ? 'hover:bg-control-hover' : 'cursor-default',
        state ? EDGE[state.status] : EDGE.unknown,
      )}
    >
      <span className="flex w-full items-center gap-1.5 text-12 text-fg-2">
        {state ? <StatusDot status={state.status} /> : <Spinner className="size-2.5 shrink-0" />}
        <span className="truncate">{label}</span>
      </span>
      <span className="w-full truncate font-medium tabular-nums">{summary}</span>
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
        'grid shrink-0 gap-2 px-4 py-3 low:mb-2 low:max-h-30 low:overflow-y-auto low:pb-0',
        wide
          ? 'grid-cols-[repeat(auto-fill,minmax(250px,1fr))]'
          : 'grid-cols-[repeat(auto-fill,minmax(170px,1fr))]',
      )}
    >
      {children}
    </div>
  )
}
