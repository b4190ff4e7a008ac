// How values travel between DuckDB and the rest of Ketrel. Lists, structs, maps and unions keep the JSON form
// of DuckDB's client, from which exports write them back.

import type {
  DuckDBBlobValue,
  DuckDBDateValue,
  DuckDBGeometryValue,
  DuckDBPreparedStatement,
  DuckDBTimestampTZValue,
  DuckDBValue,
  DuckDBValueConverter,
  Json,
} from '@duckdb/node-api'
import { jsonText } from '../../shared/engines/cell-text'
import { floatCell, shortestFloat32 } from '../float-cell'
import type { Duckdb } from './duckdb-library'
import { geometryText } from './geometry-text'
import { zoneOffsets } from '../zone-offsets'

const INFINITE_DAYS = 2 ** 31 - 1

export function duckdbConverter(
  { DuckDBTypeId, JsonDuckDBValueConverter, DuckDBTimestampValue }: Duckdb,
  timeZone: string,
): DuckDBValueConverter<Json> {
  const offsetAt = zoneOffsets(timeZone)
  return (value, type, converter) => {
    if (value === null) return null
    switch (type.typeId) {
      case DuckDBTypeId.BLOB:
        return `\\x${Buffer.from((value as DuckDBBlobValue).bytes).toString('hex')}`
      case DuckDBTypeId.GEOMETRY:
        return geometryText((value as DuckDBGeometryValue).bytes)
      case DuckDBTypeId.BIGINT:
      case DuckDBTypeId.UBIGINT:
        // A number when every number of that length is exact; its digits when not.
        return Math.abs(Number(value)) < 1e15 ? Number(value) : String(value)
      case DuckDBTypeId.FLOAT:
        return Number.isFinite(value) ? floatCell(shortestFloat32(value as number)) : String(value)
      case DuckDBTypeId.DOUBLE:
        return Number.isFinite(value) ? floatCell(value as number) : String(value)
      case DuckDBTypeId.DATE: {
        const { days } = value as DuckDBDateValue
        if (Math.abs(days) < INFINITE_DAYS) return String(value)
        return days > 0 ? 'infinity' : '-infinity' // the client would make it a day in the year 5881580
      }
      case DuckDBTypeId.TIMESTAMP_TZ: {
        const { micros, isFinite } = value as DuckDBTimestampTZValue
        if (!isFinite) return String(value)
        // The client would write every moment with the offset of today.
        const { seconds, text } = offsetAt(Number(micros / 1_000n))
        return `${String(new DuckDBTimestampValue(micros + BigInt(seconds) * 1_000_000n))}${text}`
      }
      case DuckDBTypeId.INTERVAL:
        return String(value) // 1 day 02:00:00, as DuckDB itself writes it
      default:
        return JsonDuckDBValueConverter(value, type, converter)
    }
  }
}

export function bindParameter(
  statement: DuckDBPreparedStatement,
  place: number,
  value: unknown,
): void {
  // The client takes every whole number for an integer, even one that no integer can hold.
  const isDouble = typeof value === 'number' && !Number.isSafeInteger(value)
  if (value === null || value === undefined) statement.bindNull(place)
  else if (isDouble) statement.bindDouble(place, value)
  else if (value instanceof Uint8Array) statement.bindBlob(place, value)
  else
    statement.bindValue(place, typeof value === 'object' ? jsonText(value) : (value as DuckDBValue))
}
