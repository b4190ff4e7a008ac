// Reads GeoJSON for the map. A value that is no GeoJSON, or whose coordinates are not nested as its type
// requires, is left out rather than drawn wrong.

import { isRecord } from '../../../shared/is-record'
import type { ColumnMeta, QueryResult } from '../../../shared/results/query-result'

type Position = readonly [x: number, y: number, ...rest: number[]]

/** Points, lines, or areas with the rings of each. */
export interface MapGeometry {
  readonly kind: 'points' | 'lines' | 'areas'
  readonly shapes: readonly (readonly (readonly Position[])[])[]
}

export interface BoundingBox {
  readonly minX: number
  readonly minY: number
  readonly maxX: number
  readonly maxY: number
}

const LOOKED_AT = 50 // rows

/** What each type is drawn as, and how deep in its lists the positions lie. */
const KINDS: Readonly<Record<string, [kind: MapGeometry['kind'], depth: number]>> = {
  Point: ['points', 0],
  MultiPoint: ['points', 1],
  LineString: ['lines', 1],
  MultiLineString: ['lines', 2],
  Polygon: ['areas', 2],
  MultiPolygon: ['areas', 3],
}

export function isSpatial({ dataTypeName }: ColumnMeta): boolean {
  return /geometry|geography/i.test(dataTypeName)
}

export function mayHoldGeoJson(column: ColumnMeta): boolean {
  return isSpatial(column) || ['text', 'json', 'jsonb'].includes(column.dataTypeName)
}

/** The first column whose first value can be drawn, or else the first that might hold geometries. */
export function firstGeoJsonColumn({ columns, rows }: QueryResult): number | undefined {
  const candidates = columns.flatMap((column, index) => (mayHoldGeoJson(column) ? [index] : []))
  const drawn = candidates.find((index) => {
    const first = rows.slice(0, LOOKED_AT).find((row) => row[index] != null && row[index] !== '')
    return tryParseGeoJson(first?.[index]) !== undefined
  })
  return drawn ?? candidates[0]
}

export function tryParseGeoJson(value: unknown): MapGeometry | undefined {
  const found = typeof value === 'string' ? parsed(value) : value
  if (!isRecord(found)) return undefined
  if (found['type'] === 'Feature') {
    return isRecord(found['geometry']) ? tryParseGeoJson(found['geometry']) : undefined
  }
  const { type, coordinates } = found
  const [kind, depth] = (typeof type === 'string' && KINDS[type]) || []
  if (!kind || depth === undefined || !isNested(coordinates, depth)) return undefined
  let nested = coordinates as unknown[]
  for (let level = depth; level < 3; level++) nested = [nested]
  return { kind, shapes: nested as unknown as MapGeometry['shapes'] }
}

/** Returns the box, made larger where the geometry reaches beyond it. */
export function widened(box: BoundingBox | undefined, { shapes }: MapGeometry) {
  let [minX, minY, maxX, maxY] = box
    ? [box.minX, box.minY, box.maxX, box.maxY]
    : [Infinity, Infinity, -Infinity, -Infinity]
  for (const rings of shapes) {
    for (const ring of rings) {
      for (const [x, y] of ring) {
        minX = Math.min(minX, x)
        minY = Math.min(minY, y)
        maxX = Math.max(maxX, x)
        maxY = Math.max(maxY, y)
      }
    }
  }
  return minX === Infinity ? undefined : { minX, minY, maxX, maxY }
}

export const MAP_WIDTH = 720
export const MAP_HEIGHT = 360

/** Fits the box with a margin around it into the map, with north up and shapes as they are. */
export function projection({ minX, minY, maxX, maxY }: BoundingBox) {
  const marginX = (maxX - minX) * 0.05 || 1
  const marginY = (maxY - minY) * 0.05 || 1
  const scale = Math.min(
    MAP_WIDTH / (maxX - minX + 2 * marginX),
    MAP_HEIGHT / (maxY - minY + 2 * marginY),
  )
  return ([x, y]: Position): [x: number, y: number] => [
    (x - minX + marginX) * scale,
    MAP_HEIGHT - (y - minY + marginY) * scale,
  ]
}

function isNested(value: unknown, depth: number): boolean {
  if (!Array.isArray(value)) return false
  if (depth > 0) return value.every((part) => isNested(part, depth - 1))
  return Number.isFinite(value[0]) && Number.isFinite(value[1])
}

function parsed(text: string): unknown {
  if (!/^\s*\{/.test(text)) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
