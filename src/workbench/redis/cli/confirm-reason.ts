// Does a typed command have to be confirmed before it is sent, and why?

import type { RedisCommandVerdict } from '../../../shared/redis/classify-redis-command'
import type { SafeModeLevel } from '../../../shared/settings/settings-shape'

export interface ConfirmRules {
  readonly prod: boolean
  readonly safeMode: SafeModeLevel
}

/** Returns why the command has to be confirmed; null when it may run at once. */
export function confirmReason(
  { access, risk, mode, reason }: RedisCommandVerdict,
  { prod, safeMode }: ConfirmRules,
): string | null {
  if (mode === 'refuse' || mode === 'select') return null
  const writes = access === 'write'
  if (risk !== 'normal') return reason ?? 'This command changes data.'
  if (writes && prod) return reason ?? 'This connection is tagged production.'
  if (writes && safeMode === 'confirm-writes') return 'Safe mode confirms every write here.'
  return safeMode === 'confirm-all' ? 'Safe mode confirms every command here.' : null
}
