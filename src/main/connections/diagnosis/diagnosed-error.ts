import { connectErrorMessage } from '../../../shared/connections/connect-error'
import type { ConnectDiagnosisSchema } from '../../../shared/connections/connect-test'
import { errorInfoOf } from '../../../shared/errors/error-info'
import type { ConnectionFailure } from '../connection-services'
import { openSocket } from '../open-socket'
import { diagnose, UNKNOWN_CAUSE } from './diagnose'

const LISTENS_WITHIN_MS = 2_000

/** The error that the page gets for a failed connect. The diagnosis crosses to it in the message. */
class DiagnosedError extends Error {
  readonly code: string | undefined
  constructor(
    readonly diagnosis: ConnectDiagnosisSchema,
    cause: unknown,
  ) {
    const isKnown = diagnosis.cause !== UNKNOWN_CAUSE
    super(isKnown ? connectErrorMessage(diagnosis) : diagnosis.detail, { cause })
    this.code = errorInfoOf(cause)?.code
  }
}

export async function diagnosedError(failure: ConnectionFailure): Promise<Error> {
  const diagnosis = diagnose(failure)
  const isSilent = diagnosis.cause === 'no-answer' && (await isListening(failure))
  return new DiagnosedError(isSilent ? diagnose(failure, 'tcp') : diagnosis, failure.error)
}

/** A client says the same of a port that nobody can reach and of one where something else listens. */
async function isListening({ config, ssh, forwardError }: ConnectionFailure): Promise<boolean> {
  if (ssh) return forwardError === undefined
  try {
    const socket = await openSocket(config, AbortSignal.timeout(LISTENS_WITHIN_MS))
    socket.destroy()
    return true
  } catch {
    return false
  }
}
