// What does the name of a ClickHouse type say about its values?

/** Int64 of LowCardinality(Nullable(Int64)). */
export function withoutWrappers(type: string): string {
  const wrapped = /^(?:Nullable|LowCardinality)\((.*)\)$/s.exec(type)?.[1]
  return wrapped === undefined ? type : withoutWrappers(wrapped)
}

/** JSON and maps, whose cells are JSON texts: as records they would lose the order of their keys. */
export function isClickhouseDocument(type: string): boolean {
  return /^(?:JSON|Map|Object)(?:\(|$)/.test(withoutWrappers(type))
}
