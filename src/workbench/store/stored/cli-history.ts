// The lines that were typed into the Redis command line, as they outlive the window. Storage is not encrypted, so
// those that hold a password stay out of it.

import { sensitiveKindByName } from '../../../shared/masking/sensitive-name'
import { looksLikeSecret } from '../../../shared/redaction/redact-secrets'
import { isRedisReadCommand } from '../../../shared/redis/classify-redis-command'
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
  const words = line.match(/[^\s"'\\]+/g) ?? []
  const [name = '', second = '', ...rest] = words.map((word) => word.toUpperCase())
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
      // As in HSET user:1 password x. A name at the end has no value behind it.
      return !isRedisReadCommand(words) && words.slice(1, -1).some(namesSecret)
  }
}

function namesSecret(word: string): boolean {
  return /^(?:password|secret)$/.test(sensitiveKindByName(word) ?? '')
}
