const STEP = 1_024

/** As the user reads it beside the name of a file. */
export function fileSize(bytes: number): string {
  if (bytes < STEP) return `${bytes} B`
  if (bytes < STEP ** 2) return `${(bytes / STEP).toFixed(1)} KB`
  if (bytes < STEP ** 3) return `${(bytes / STEP ** 2).toFixed(1)} MB`
  return `${(bytes / STEP ** 3).toFixed(2)} GB`
}
