// ClickHouse's failures in the words that all engines share.

import { CANCELLED_BY_USER, STOPPED_BY_TIMEOUT, stoppedError } from '../statement-refusals'

const TIMEOUT_EXCEEDED = '159'
const QUERY_WAS_CANCELLED = '394'
const LONGEST_MESSAGE = 2_000

/** The client's own time-out has no code, nor has an error that the server wrote into its output. */
export function friendlyError(error: unknown): unknown {
  if (!(error instanceof Error)) return error
  const { message, code } = error as Error & { code?: unknown }
  if (code === TIMEOUT_EXCEEDED || /^timeout exceeded/i.test(message)) {
    return stoppedError(STOPPED_BY_TIMEOUT, error)
  }
  if (code === QUERY_WAS_CANCELLED || /QUERY_WAS_CANCELLED|query was cancelled/i.test(message)) {
    return stoppedError(CANCELLED_BY_USER, error)
  }
  return error
}

/**
 * Turns what the server wrote into the output into an error, when a statement failed after its first rows.
 */
export async function errorInOutput(text: string): Promise<Error> {
  const { parseError } = await import('@clickhouse/client')
  const error = parseError(text)
  error.message = error.message.slice(0, LONGEST_MESSAGE)
  return error
}
