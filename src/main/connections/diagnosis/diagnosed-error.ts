import { connectErrorMessage } from '../../../shared/connections/connect-error'
import type { ConnectDiagnosisSchema } from '../../../shared/connections/connect-test'
import type { ConnectionFailure } from '../connection-services'
import { diagnose, UNKNOWN_CAUSE } from './diagnose'

/** The error that the page gets for a failed connect: only its message crosses to it. */
export class DiagnosedError extends Error {
  constructor(
    readonly diagnosis: ConnectDiagnosisSchema,
    cause: unknown,
  ) {
    const isKnown = diagnosis.cause !== UNKNOWN_CAUSE
    super(isKnown ? connectErrorMessage(diagnosis) : diagnosis.detail, { cause })
  }
}

export function diagnosedError(failure: ConnectionFailure): Error {
  return new DiagnosedError(diagnose(failure), failure.error)
}
