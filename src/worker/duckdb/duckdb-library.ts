// DuckDB's library takes a hundred megabytes, so it is loaded with the first data file and not before.

export type Duckdb = typeof import('@duckdb/node-api')

export function loadDuckdb(): Promise<Duckdb> {
  return import('@duckdb/node-api')
}
