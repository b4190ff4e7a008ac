// What does the name of a ClickHouse type say about its values?

/** Returns Int64 for LowCardinality(Nullable(Int64)). */
export function withoutWrappers(type: string): string {
  const wrapped = /^(?:Nullable|LowCardinality)\((.*)\)$/s.exec(type)?.[1]
  return wrapped === undefined ? type : withoutWrappers(wrapped)
}

/**
 * Whether the type is JSON or a map. Their cells are JSON texts: as records they would lose the order of their keys.
 */
export function isClickhouseDocument(type: string): boolean {
  return /^(?:JSON|Map|Object)(?:\(|$)/.test(withoutWrappers(type))
}
