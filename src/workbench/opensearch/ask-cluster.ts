// Sends a REST request for a screen. Unless it succeeds, it throws an error with the cluster's own words.

import { errorWithCode } from '../../shared/errors/error-code'
import { isRecord } from '../../shared/is-record'
import { isOsReadRequest } from '../../shared/opensearch/read-policy'
import type { OsRawResponse } from '../../shared/opensearch/records'
import { ipc } from '../base/ipc'
import { answerToChange } from './run-failure'

type OsRequest = Parameters<typeof ipc.os.request>[0]
type Refusal = Pick<OsRawResponse, 'status' | 'body'>

export async function askCluster(
  request: OsRequest,
  refusalText?: (refusal: Refusal) => string,
): Promise<OsRawResponse> {
  const answer = await sendToCluster(request)
  assertSuccess(answer, refusalText)
  return answer
}

/** Resolves to refusals as well. If it may have come to a change without an answer, the error says so. */
export function sendToCluster(request: OsRequest): Promise<OsRawResponse> {
  const answer = ipc.os.request(request)
  if (isOsReadRequest(request.method, request.path, request.body)) return answer
  return answerToChange(answer.then(assertAnswered))
}

/** A proxy gives up earlier than we do, and the cluster itself after its own time limit. */
function assertAnswered(answer: OsRawResponse): OsRawResponse {
  if (answer.status !== 408 && answer.status !== 504) return answer
  throw errorWithCode('REQUEST_TIMED_OUT', reasonOrAnswer(answer))
}

export function assertSuccess(
  answer: Refusal,
  refusalText: (refusal: Refusal) => string = reasonOrAnswer,
): void {
  if (answer.status >= 400) throw new Error(refusalText(answer))
  assertFromCluster(answer)
}

/**
 * Throws when something else has answered in place of the cluster, which always sends JSON here. A login page comes
 * with status 200, or a redirect to it with 302.
 */
export function assertFromCluster({ status, body }: Refusal): void {
  const isRefusal = status >= 400
  if (isRefusal || (status < 300 && typeof body !== 'string')) return
  throw new Error(
    'The answer is not from OpenSearch. A proxy or a login page may stand before the cluster.',
  )
}

/** Why the cluster refuses; undefined when it does not say. */
export function refusalReason(body: unknown): string | undefined {
  const error = isRecord(body) ? body.error : undefined
  const reason = isRecord(error) ? error.reason : error
  return typeof reason === 'string' && reason !== '' ? reason : undefined
}

/** Returns everything that came with the refusal. Of a proxy's page, only the status says something. */
export function wholeAnswer({ status, body }: Refusal): string {
  if (typeof body !== 'string') return JSON.stringify(body)
  const text = body.trim()
  return text === '' || text.startsWith('<') ? `HTTP ${status}` : text
}

export function reasonOrAnswer(refusal: Refusal): string {
  return refusalReason(refusal.body) ?? wholeAnswer(refusal)
}
