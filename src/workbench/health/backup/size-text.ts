// The size of a backup, rounded as one would say it: "1.5 KB", "12 GB".

const UNITS = ['KB', 'MB', 'GB', 'TB']

export function sizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  let value = bytes / 1024
  let unit = 0
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024
    unit++
  }
  return `${value.toFixed(value < 10 ? 1 : 0)} ${UNITS[unit]}`
}
