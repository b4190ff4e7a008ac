// A value of a document as one line of text, for table cells and copies.

import { isRecord } from '../../../shared/is-record'

const DEEPEST_SHOWN = 2

/** Returns a value as text; null when it is missing. Places read latitude first, however they are stored. */
export function displayValue(value: unknown, type?: string | null): string | null {
  if (value === null || value === undefined) return null
  if (type === 'geo_point') {
    const place = geoText(value)
    if (place !== undefined) return place
  }
  if (Array.isArray(value) && value.every(isScalar)) return value.map(String).join(', ')
  return compact(value)
}

export function isGeoObject(value: unknown): value is { lat: number; lon: number } {
  return isRecord(value) && typeof value.lat === 'number' && typeof value.lon === 'number'
}

/** Returns a place as text; undefined for a value in none of the forms that a cluster accepts for places. */
export function geoText(value: unknown): string | undefined {
  if (typeof value === 'string') return value
  if (isGeoObject(value)) return `${value.lat}, ${value.lon}`
  if (Array.isArray(value)) {
    const isPair = value.length === 2 && value.every((item) => typeof item === 'number')
    return isPair ? `${value[1]}, ${value[0]}` : undefined
  }
  if (!isRecord(value) || value.type !== 'Point' || !Array.isArray(value.coordinates)) {
    return undefined
  }
  const [lon, lat] = value.coordinates as unknown[]
  return value.coordinates.length < 2 ? undefined : `${String(lat)}, ${String(lon)}`
}

function compact(value: unknown, depth = 0): string {
  if (typeof value === 'string') return depth === 0 ? value : JSON.stringify(value)
  if (isScalar(value)) return String(value)
  if (isGeoObject(value)) return geoText(value)!
  const inner = (item: unknown) => compact(item, depth + 1)
  if (Array.isArray(value)) {
    return depth > DEEPEST_SHOWN ? '[…]' : `[${value.map(inner).join(', ')}]`
  }
  if (depth > DEEPEST_SHOWN) return '{…}'
  const members = Object.entries(value as object)
  return `{${members.map(([name, member]) => `${name}: ${inner(member)}`).join(', ')}}`
}

function isScalar(value: unknown): boolean {
  return value === null || typeof value !== 'object'
}
