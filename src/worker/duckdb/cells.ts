// How values travel between DuckDB and the rest of Ketrel. Lists, structs, maps, unions and intervals keep
// the JSON form of DuckDB's client, from which exports write them back.

import type { DuckDBBlobValue, DuckDBValue, DuckDBValueConverter, Json } from '@duckdb/node-api'
import { jsonText } from '../../shared/engines/cell-text'
import type { Duckdb } from './duckdb-library'

export function duckdbConverter({
  DuckDBTypeId,
  JsonDuckDBValueConverter,
}: Duckdb): DuckDBValueConverter<Json> {
  return (value, type, converter) => {
    if (value === null) return null
    switch (type.typeId) {
      case DuckDBTypeId.BLOB:
        return `\\x${Buffer.from((value as DuckDBBlobValue).bytes).toString('hex')}`
      case DuckDBTypeId.FLOAT:
        return Number.isFinite(value) ? shortestFloat32(value as number) : String(value)
      default:
        return JsonDuckDBValueConverter(value, type, converter)
    }
  }
}

/** A big integer arrives as text, and becomes a number when every number of that length is exact. */
export function duckdbCell(value: unknown, isInteger: boolean): unknown {
  return isInteger && typeof value === 'string' && /^-?\d{1,15}$/.test(value)
    ? Number(value)
    : value
}

export function toDuckdbBinding(value: unknown): DuckDBValue {
  if (value === null || value === undefined) return null
  const isRecord = typeof value === 'object' && !(value instanceof Uint8Array)
  return isRecord ? jsonText(value) : (value as DuckDBValue)
}

/** 0.1 as a 32-bit number is 0.10000000149011612 as a 64-bit one. */
function shortestFloat32(value: number): number {
  for (let digits = 1; digits <= 9; digits++) {
    const shorter = Number(value.toPrecision(digits))
    if (Math.fround(shorter) === value) return shorter
  }
  return value
}
