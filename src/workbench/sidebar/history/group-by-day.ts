import type { HistoryEntry } from '../../../shared/history/query-history'

export interface DayGroup {
  readonly label: string
  readonly entries: readonly HistoryEntry[]
}

const dayName = new Intl.DateTimeFormat(undefined, {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
})

/** By local calendar days, in the order of the entries. */
export function groupByDay(entries: readonly HistoryEntry[], now = Date.now()): DayGroup[] {
  const today = startOfDay(now)
  const yesterday = startOfDay(now, -1)
  const tomorrow = startOfDay(now, 1)
  const groups: { label: string; entries: HistoryEntry[] }[] = []
  for (const entry of entries) {
    const { executedAt: at } = entry
    const label =
      at >= today && at < tomorrow
        ? 'Today'
        : at >= yesterday && at < today
          ? 'Yesterday'
          : dayName.format(at)
    const last = groups.at(-1)
    if (last?.label === label) last.entries.push(entry)
    else groups.push({ label, entries: [entry] })
  }
  return groups
}

/** Days are 23 or 25 hours long when the clocks change, so they are counted and not measured. */
function startOfDay(time: number, days = 0): number {
  const date = new Date(time)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + days).getTime()
}
