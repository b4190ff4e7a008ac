// Where a value lies in the drawing.

import type { ChartPoint } from './build-series'

export const BOX = { width: 720, height: 280 } // in a narrow view, less wide
export const PLOT = { left: 48, top: 12, right: 16, height: 232 }

/** Returns the vertical place of a value in the drawing. */
export type Scale = ((value: number) => number) & {
  /** Returns the value at a part of the way from the bottom to the top. */
  readonly at: (part: number) => number
}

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
  // Values are divided by the largest, since the range of very large numbers would be Infinity.
  const largest = Math.max(top, -bottom)
  const range = top / largest - bottom / largest
  const place = (value: number) =>
    PLOT.top + PLOT.height - ((value / largest - bottom / largest) / range) * PLOT.height
  const at = (part: number) => {
    const value = bottom * (1 - part) + top * part
    return Math.abs(value) < largest / 1000 ? 0 : value // a value this small is shown as 0
  }
  return Object.assign(place, { at })
}

export function formatTick(value: number): string {
  const size = Math.abs(value)
  if (size >= 1e12) return value.toExponential(1) // in millions it would run out of the drawing
  if (size >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`
  if (size >= 1_000) return `${(value / 1_000).toFixed(1)}k`
  if (Number.isInteger(value)) return String(value)
  return size < 0.01 ? value.toPrecision(2) : value.toFixed(2) // a small value would read "0.00"
}
