// May the user's text be sent to the open connection? Its safe mode decides, unless a secret is still missing.

import { engineCaps } from '../../../shared/engines/engine-caps'
import { unfilledSecretReason } from '../../../shared/redaction/secret-to-fill-in'
import type { SessionGet } from '../session/session'
import { clickhouseMutation } from './clickhouse-mutation'
import { safeModeDecision, type SafeModeDecision } from './safe-mode-decision'
import { effectiveSafeMode, isProdTagged } from './safe-mode-level'
import { isSettled } from './settled-dangers'

/** `force` says that the text is a write, or stands for one. */
export function evaluateGate(get: SessionGet, sql: string, force = false): SafeModeDecision {
  const unfilled = unfilledSecretReason(sql)
  if (unfilled) return { kind: 'refuse', message: unfilled }
  const { activeConfig, settings, schema } = get()
  const engine = activeConfig?.engine
  const level = effectiveSafeMode(settings, activeConfig?.id)
  const prodTagged = isProdTagged(settings, activeConfig?.id)
  const routines = schema?.routines
  const decision = safeModeDecision({
    sql,
    engine,
    level,
    prodTagged,
    force,
    isReadOnly: activeConfig?.readOnly,
    isSettled: isSettled(sql, engine),
    routines,
  })
  const isMutation = engineCaps(engine).asyncMutations && clickhouseMutation(sql) !== null
  return decision.kind === 'run' && isMutation
    ? { kind: 'confirm', reason: 'safe-mode', level }
    : decision
}
