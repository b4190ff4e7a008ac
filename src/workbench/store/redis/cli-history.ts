// The lines that were typed into the Redis command line, as they outlive the window. Storage is not encrypted, so
// those that hold a password stay out of it.

import { remember, remembered } from '../../base/page-storage'

export const HISTORY_MAX = 500

const HISTORY_KEY = 'ketrel.redis.history.v1'

export function readHistory(): readonly string[] {
  try {
    const stored: unknown = JSON.parse(remembered(HISTORY_KEY) ?? '[]')
    if (!Array.isArray(stored)) return []
    return stored.filter((line) => typeof line === 'string').slice(-HISTORY_MAX)
  } catch {
    return []
  }
}

export function writeHistory(lines: readonly string[]): void {
  remember(HISTORY_KEY, JSON.stringify(lines.filter((line) => !holdsPassword(line))))
}

/** Rather once too often: a line that is not kept has only to be typed again. */
export function holdsPassword(line: string): boolean {
  const [name = '', second = '', ...rest] = line.toUpperCase().match(/[^\s"'\\]+/g) ?? []
  switch (name) {
    case 'AUTH':
    case 'HELLO':
      return true
    case 'ACL':
      return second === 'SETUSER'
    case 'CONFIG':
      return second === 'SET' && rest.some((word) => /PASS|AUTH|USER/.test(word))
    case 'SENTINEL':
      return rest.some((word) => word.includes('PASS'))
    case 'MIGRATE':
      return rest.some((word) => /^AUTH2?$/.test(word))
    default:
      return false
  }
}
