// The size of a file or a table, as the details of the structure show it.

const UNITS = ['KB', 'MB', 'GB', 'TB', 'PB']

export function sizeText(bytes: number): string {
  if (bytes < 1_024) return `${bytes} B`
  let size = bytes / 1_024
  let unit = 0
  for (; size >= 1_024 && unit < UNITS.length - 1; unit++) size /= 1_024
  return `${size.toFixed(size < 100 ? 1 : 0)} ${UNITS[unit]}`
}
