// Does an ordinary Run go through Safe Run, so that the user sees the change before it is kept?

import type { SettingsShape } from '../../../shared/settings/settings-shape'
import { parseDml } from '../../../shared/sql/parse-dml'
import { planSafeRunScript } from '../../../shared/sql/plan-safe-run-script'
import { isProdTagged } from './safe-mode-level'
import type { Session } from '../session/session'

export interface AutoSafeRunQuestion {
  readonly settings: Pick<SettingsShape, 'connectionAlwaysSafeRun' | 'connectionTags'>
  readonly connectionId: string | undefined
  readonly engine: string | undefined
  readonly readOnly: boolean
  readonly sql: string
}

export function shouldAutoSafeRun(question: AutoSafeRunQuestion): boolean {
  const { settings, connectionId, engine = 'postgres', readOnly, sql } = question
  if (engine !== 'postgres' || readOnly || !connectionId) return false
  const isWanted =
    settings.connectionAlwaysSafeRun[connectionId] ?? isProdTagged(settings, connectionId)
  return isWanted && (isPlainDml(sql) || isScript(sql))
}

/** Whether a Run of this SQL on the open connection goes through Safe Run. */
export function runsAsSafeRun({ settings, activeConfig }: Session, sql: string): boolean {
  if (!activeConfig) return false
  const { id: connectionId, engine, readOnly } = activeConfig
  return shouldAutoSafeRun({ settings, connectionId, engine, readOnly, sql })
}

/**
 * Whether the SQL is a plain change. A WITH that writes does not count, since what it changes cannot always be shown.
 */
function isPlainDml(sql: string): boolean {
  return ['insert', 'update', 'delete', 'merge'].includes(parseDml(sql).kind)
}

function isScript(sql: string): boolean {
  const plan = planSafeRunScript(sql)
  return plan.ok && plan.statements.length > 1
}
