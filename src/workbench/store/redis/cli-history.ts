// The lines that were typed into the Redis command line, as they outlive the window. Storage is not encrypted, so
// those that hold a password stay out of it.

import { looksLikeSecret } from '../../../shared/redaction/redact-secrets'
import { remember, remembered } from '../../base/page-storage'

export const HISTORY_MAX = 500

const HISTORY_KEY = 'ketrel.redis.history.v1'

export function readHistory(): readonly string[] {
  try {
    const stored: unknown = JSON.parse(remembered(HISTORY_KEY) ?? '[]')
    if (!Array.isArray(stored)) return []
    const lines = stored.filter((line) => typeof line === 'string').slice(-HISTORY_MAX)
    if (lines.some(holdsPassword)) writeHistory(lines) // earlier versions kept more of them
    return lines.filter((line) => !holdsPassword(line))
  } catch {
    return []
  }
}

export function writeHistory(lines: readonly string[]): void {
  remember(HISTORY_KEY, JSON.stringify(lines.filter((line) => !holdsPassword(line))))
}

/** Whether the text may hold a password. If in doubt, it does: the user can type again what was not kept. */
export function holdsPassword(text: string): boolean {
  return looksLikeSecret(text) || [text, ...text.split('\n')].some(setsPassword)
}

function setsPassword(line: string): boolean {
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
