// What the safe mode of the open connection says to a text, before it is sent.

import { engineCaps } from '../../../shared/engines/engine-caps'
import type { SessionGet } from '../session'
import { clickhouseMutation } from './clickhouse-mutation'
import { safeModeDecision, type SafeModeDecision } from './safe-mode-decision'
import { effectiveSafeMode, isProdTagged } from './safe-mode-level'

/** `force` says that the text is a write, or stands for one. */
export function evaluateGate(get: SessionGet, sql: string, force = false): SafeModeDecision {
  const { activeConfig, settings } = get()
  const engine = activeConfig?.engine
  const level = effectiveSafeMode(settings, activeConfig?.id)
  const prodTagged = isProdTagged(settings, activeConfig?.id)
  const decision = safeModeDecision({ sql, engine, level, prodTagged, force })
  const isMutation = engineCaps(engine).asyncMutations && clickhouseMutation(sql) !== null
  return decision.kind === 'run' && isMutation
    ? { kind: 'confirm', reason: 'safe-mode', level }
    : decision
}
