// How the file dialogs write what they know of a file.
import type { FolderEntry } from '../../shared/shell/ui-messages'
import type { IconName } from './icon'

const ICONS: readonly [RegExp, IconName][] = [
  [/\.(db3?|s3db|sqlite3?|duckdb|ddb)$/i, 'database'],
  [/\.(csv|tsv|tab|parquet|xlsx)(\.gz)?$/i, 'file-table'],
  [/\.(jsonl?|ndjson|sql)(\.gz)?$/i, 'file-code'],
]

export function entryIcon({ kind, name }: Pick<FolderEntry, 'kind' | 'name'>): IconName {
  if (kind === 'folder') return 'folder'
  return ICONS.find(([names]) => names.test(name))?.[1] ?? 'file-text'
}

const UNITS = ['KB', 'MB', 'GB', 'TB']

export function fileSize(bytes: number): string {
  if (bytes < 1000) return bytes === 0 ? '0 KB' : '1 KB'
  let unit = 0
  let size = bytes / 1024
  while (size >= 999.5 && unit < UNITS.length - 1) {
    size /= 1024
    unit++
  }
  const digits = unit > 0 && size < 99.95 ? 1 : 0
  return `${Number(size.toFixed(digits))} ${UNITS[unit]}`
}

let time: Intl.DateTimeFormat | undefined // slow to make, and this script runs before every page

export function changeTime(milliseconds: number): string {
  // Swedish writes times as the rest of the application does: 2026-05-04 09:00.
  time ??= new Intl.DateTimeFormat('sv-SE', { dateStyle: 'short', timeStyle: 'short' })
  return time.format(milliseconds)
}
