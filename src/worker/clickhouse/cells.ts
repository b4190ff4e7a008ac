// How ClickHouse's JSON values become the cells of a result.

/** Gives what turns the values of a column into cells; undefined when they stay as they are. */
export function cellConverter(columnType: string): ((value: unknown) => unknown) | undefined {
  const type = innerType(columnType)
  if (/^U?Int(8|16|32|64|128|256)$/.test(type)) return toInteger
  if (/^(Float|BFloat)\d+$/.test(type)) return toFloat
  return undefined
}

/** Int64 of LowCardinality(Nullable(Int64)). */
function innerType(type: string): string {
  const wrapped = /^(?:Nullable|LowCardinality)\((.*)\)$/.exec(type)?.[1]
  return wrapped === undefined ? type : innerType(wrapped)
}

/** Large integers arrive as texts, and only what a number holds exactly becomes one. */
function toInteger(value: unknown): unknown {
  if (typeof value === 'string' && /^-?\d{1,15}$/.test(value)) return Number(value)
  return typeof value === 'number' && !Number.isSafeInteger(value) ? String(value) : value
}

function toFloat(value: unknown): unknown {
  return typeof value === 'string' ? (notFinite[value] ?? value) : value
}

const notFinite: Record<string, number> = { nan: NaN, inf: Infinity, '-inf': -Infinity }
