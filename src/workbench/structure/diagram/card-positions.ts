// Where the user has put the cards, as it is stored: a JSON object of places by table id.

import { isRecord } from '../../../shared/is-record'
import type { Point, Positions } from './card-geometry'

export function mergePositions(automatic: Positions, saved: Positions): Positions {
  return new Map([...automatic].map(([id, at]) => [id, saved.get(id) ?? at]))
}

/** What cannot be read is left out. */
export function parseSavedPositions(text: string | null | undefined): Positions {
  return new Map(
    Object.entries(parsed(text)).flatMap(([id, at]) =>
      isPoint(at) ? [[id, { x: at.x, y: at.y }] as const] : [],
    ),
  )
}

export function formatPositions(positions: Positions): string {
  return JSON.stringify(Object.fromEntries(positions))
}

function parsed(text: string | null | undefined): object {
  if (!text) return {}
  try {
    const value: unknown = JSON.parse(text)
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}

function isPoint(value: unknown): value is Point {
  const { x, y } = (value ?? {}) as Partial<Point>
  return Number.isFinite(x) && Number.isFinite(y)
}
