// Which commands take long? The slow log, added up by command.

import type { RedisSlowlogEntry } from '../../../../shared/redis/records'
import { timeText } from '../../result/figures'
import { worstStatus, type HealthCheckResult, type HealthTable } from '../../result/health-result'

/**
 * Only these two fields are read, so a caller can pass a full slow log entry or just this pair.
 */
type LoggedCommand = Pick<RedisSlowlogEntry, 'argv' | 'durationUs'>

interface CommandTotal {
  readonly command: string
  readonly count: number
  readonly totalUs: number
  readonly maxUs: number
}

// Commands whose second word says what they do, such as CONFIG GET.
const CONTAINERS = new Set(['CONFIG', 'CLIENT', 'MEMORY', 'XINFO', 'OBJECT'])

const COLUMNS: HealthTable['columns'] = [
  { key: 'command', label: 'Command', width: 200 },
  { key: 'count', label: 'Count', align: 'right', width: 80 },
  { key: 'total', label: 'Total', align: 'right', width: 110 },
  { key: 'max', label: 'Worst', align: 'right', width: 110 },
]

/**
 * Turns entries into one row per command, and adds a finding for each command with at least one
 * entry of 100 ms or more.
 */
export function slowLogResult(entries: readonly LoggedCommand[]): HealthCheckResult {
  const totals = commandTotals(entries)
  // A command is judged by its worst entry, not its total: 100,000 µs warns and 1,000,000 µs is
  // critical. Fifty entries of 90 ms add up to 4.5 s and still give no finding.
  const findings = totals
    .filter(({ maxUs }) => maxUs >= 100_000)
    .map(
      ({ command, count, totalUs, maxUs }) =>
        ({
          id: `slow:${command}`,
          status: maxUs >= 1_000_000 ? 'crit' : 'warn',
          title: `${command} appears ${count}x in the slow log (worst ${timeText(maxUs / 1_000)})`,
          evidence: `${timeText(totalUs / 1_000)} total. Commands such as KEYS, SMEMBERS or HGETALL on big keys scan in O(n); use SCAN / HSCAN.`,
        }) as const,
    )
  const rows = totals.map(({ command, count, totalUs, maxUs }) => ({
    command,
    count: String(count),
    total: timeText(totalUs / 1_000),
    max: timeText(maxUs / 1_000),
  }))
  // The summary counts log entries, not rows: three entries of GET read as 3 slow commands above a
  // single row.
  return {
    status: worstStatus(findings),
    summary: entries.length > 0 ? `${entries.length} slow command(s)` : 'Slow log is empty',
    findings,
    table: { columns: COLUMNS, rows },
  }
}

/** Adds up the entries by command. The command that took the most time comes first. */
function commandTotals(entries: readonly LoggedCommand[]): CommandTotal[] {
  const totals = new Map<string, CommandTotal>()
  for (const { argv, durationUs } of entries) {
    const command = commandName(argv)
    // The zeros start a command seen for the first time. GET with 200 and then 300 µs ends at
    // count 2, total 500, max 300.
    const { count, totalUs, maxUs } = totals.get(command) ?? { count: 0, totalUs: 0, maxUs: 0 }
    totals.set(command, {
      command,
      count: count + 1,
      totalUs: totalUs + durationUs,
      maxUs: Math.max(maxUs, durationUs),
    })
  }
  return [...totals.values()].sort((one, other) => other.totalUs - one.totalUs)
}

/**
 * Other commands drop their second word, which for GET is a key and would give each key its own
 * row. An entry without words is listed as "?".
 */
function commandName([first, second]: readonly string[]): string {
  const name = first?.toUpperCase() ?? '?'
  return CONTAINERS.has(name) && second ? `${name} ${second.toUpperCase()}` : name
}
