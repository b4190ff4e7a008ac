import type { HealthErrorKind } from './classify-health-error'
import { unavailableResult, type HealthCheckResult } from './health-result'

/** A check that fails says why, and holds up none of the others. */
export async function guardedCheck(
  check: () => Promise<HealthCheckResult>,
  badges?: Partial<Record<HealthErrorKind, string>>,
): Promise<HealthCheckResult> {
  try {
    return await check()
  } catch (error) {
    return unavailableResult(error, badges)
  }
}
