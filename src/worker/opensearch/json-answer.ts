import { isRecord } from '../../shared/is-record'

/** Fails for the page of a proxy or a login, which would otherwise read like an answer that found nothing. */
export function jsonAnswer(body: unknown): Record<string, unknown> {
  if (isRecord(body)) return body
  throw new Error(
    'The answer is not from OpenSearch. A proxy or a login page may stand before the cluster.',
  )
}
