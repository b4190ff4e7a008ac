import type { OsQueryEntry } from '../store/stored/os-library'

const LONGEST_LABEL = 70

/** One line that tells the entries of the library apart. */
export function entryLabel({ kind, text, method, path }: OsQueryEntry): string {
  const label = kind === 'console' ? `${method} ${path}` : text.replace(/\s+/g, ' ').trim()
  if (label === '') return '(empty)'
  return label.length > LONGEST_LABEL ? `${label.slice(0, LONGEST_LABEL)}…` : label
}
