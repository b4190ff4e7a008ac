// Is a column one of numbers or of times? Numbers stand to the right in the grid, and both have figures
// of their own when cells are selected. The names are those that the drivers of all engines report.

import { withoutSizes } from './without-sizes'

export function isNumericTypeName(typeName: string): boolean {
  return NUMERIC_TYPES.has(baseTypeOf(typeName))
}

export function isTemporalTypeName(typeName: string): boolean {
  return TEMPORAL_TYPES.has(baseTypeOf(typeName))
}

/** The type without wrappers and sizes: `Nullable(Decimal(18, 4))` is decimal, `int(11) unsigned` is int. */
function baseTypeOf(typeName: string): string {
  const known = baseTypes.get(typeName)
  if (known !== undefined) return known
  let inner = typeName
  for (;;) {
    const wrapped = /^(?:Nullable|LowCardinality)\((.*)\)$/s.exec(inner)?.[1]
    if (wrapped === undefined) break
    inner = wrapped
  }
  const base = withoutSizes(inner)
    .toLowerCase()
    .replace(/\s(?:unsigned|signed|zerofill)\b/g, '')
    .trim()
  baseTypes.set(typeName, base)
  return base
}

const baseTypes = new Map<string, string>() // a database has few types, and every cell asks

const NUMERIC_TYPES = new Set(
  (
    'int2 int4 int8 float4 float8 numeric smallint integer bigint real decimal oid ' +
    'int tinyint mediumint float double number hugeint uhugeint utinyint usmallint uinteger ubigint ' +
    'int16 int32 int64 int128 int256 uint8 uint16 uint32 uint64 uint128 uint256 ' +
    'float32 float64 decimal32 decimal64 decimal128 decimal256'
  )
    .split(' ')
    .concat('double precision'),
)

const TEMPORAL_TYPES = new Set(
  (
    'date timestamp timestamptz time timetz datetime datetime64 date32 ' +
    'timestamp_s timestamp_ms timestamp_ns'
  ).split(' '),
)
