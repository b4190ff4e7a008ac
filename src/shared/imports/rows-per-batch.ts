// How many rows does an import send with one statement? The server limits the number of values in it.

const MAX_BIND_PARAMS = 30_000
const DEFAULT_BATCH_ROWS = 1_000

export function rowsPerBatch(columns: number, wanted = DEFAULT_BATCH_ROWS): number {
  return Math.max(1, Math.min(wanted, Math.floor(MAX_BIND_PARAMS / columns)))
}
