// Reads an answer that has to be JSON. The page of a proxy or a login, which comes with status 200 or a
// redirect, would otherwise look like an answer that found nothing.

import { isRecord } from '../../shared/is-record'
import type { OsAnswer } from './exchange'

type Received = Pick<OsAnswer, 'status' | 'body'>

export function jsonAnswer({ status, body }: Received): Record<string, unknown> {
  if (status < 300 && isRecord(body)) return body
  throw foreignAnswer()
}

export function rowsAnswer({ status, body }: Received): Record<string, unknown>[] {
  if (status < 300 && Array.isArray(body)) return body.filter(isRecord)
  throw foreignAnswer()
}

function foreignAnswer(): Error {
  return new Error(
    'The answer is not from OpenSearch. A proxy or a login page may stand before the cluster.',
  )
}
