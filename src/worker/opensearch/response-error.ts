// The cluster, or a proxy before it, answered with a status of 400 or more. What did it say?

import { isRecord } from '../../shared/is-record'

export class ResponseError extends Error {
  override readonly name = 'ResponseError'

  constructor(
    readonly status: number,
    readonly body: unknown,
    message = failureText(status, body),
  ) {
    super(message)
  }
}

/**
 * Whether the cluster does not know the path at all: it lacks the plugin. Servers say so with a 404, a 400
 * or a 405. A missing table or index is a 404 as well, but names the type of its error.
 */
export function isMissingEndpoint(error: unknown): error is ResponseError {
  if (!(error instanceof ResponseError)) return false
  const reported = isRecord(error.body) ? error.body.error : undefined
  if (isRecord(reported) && reported.type !== undefined) return false
  if (error.status === 400) return /no handler found/i.test(String(reported))
  return error.status === 404 || error.status === 405
}

/** Whether the cluster knows the login, but does not allow it this request. */
export function isForbidden(error: unknown): error is ResponseError {
  return error instanceof ResponseError && error.status === 403
}

export function isUnknownLogin(error: unknown): boolean {
  return error instanceof ResponseError && error.status === 401
}

function failureText(status: number, body: unknown): string {
  const reported = isRecord(body) ? body.error : undefined
  if (typeof reported === 'string' && reported) return reported
  if (!isRecord(reported)) return `The server answered with HTTP status ${status}`
  const { type, reason, details, root_cause: causes } = reported
  if (Array.isArray(causes) && causes.length > 0) {
    const texts = causes.map((cause) =>
      isRecord(cause) ? `[${String(cause.type)}] Reason: ${String(cause.reason)}` : String(cause),
    )
    return `${String(type)}: ${texts.join('; ')}`
  }
  const said = [reason, details].filter((text) => typeof text === 'string' && text !== '')
  return [type, said.join(': ')].filter(Boolean).join(': ') || `HTTP status ${status}`
}
