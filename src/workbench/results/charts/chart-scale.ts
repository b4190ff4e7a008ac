// Where a value lies in the drawing.

import type { ChartPoint } from './build-series'

export const BOX = { width: 720, height: 280 }
export const PLOT = { left: 48, top: 12, width: 656, height: 232 }

export type Scale = ((value: number) => number) & { readonly bounds: readonly [number, number] }

export function scaleOf(points: readonly ChartPoint[]): Scale {
  let [bottom, top] = [0, 0]
  for (const { values } of points) {
    for (const value of values) {
      if (value === null) continue
      bottom = Math.min(bottom, value)
      top = Math.max(top, value)
    }
  }
  if (bottom === top) top = bottom + 1
  const place = (value: number) =>
    PLOT.top + PLOT.height - ((value - bottom) / (top - bottom)) * PLOT.height
  return Object.assign(place, { bounds: [bottom, top] as const })
}

export function formatTick(value: number): string {
  const size = Math.abs(value)
  if (size >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`
  if (size >= 1_000) return `${(value / 1_000).toFixed(1)}k`
  return Number.isInteger(value) ? String(value) : value.toFixed(2)
}
