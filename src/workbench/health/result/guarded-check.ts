import type { HealthErrorKind } from './classify-health-error'
import { unavailableResult, type HealthCheckResult } from './health-result'

/** Runs a check. An error becomes its result, so that the other checks still run. */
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
