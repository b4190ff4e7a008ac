// The worker's first step with any message: the request in it, or the error to answer with.

import type { z } from 'zod'
import { WorkerRequest } from './worker-request'
import type { WorkerError } from './worker-response'

export type ReceivedRequest =
  { valid: true; request: WorkerRequest } | { valid: false; answer: WorkerError }

export function readWorkerRequest(message: unknown): ReceivedRequest {
  const parsed = WorkerRequest.safeParse(message)
  if (parsed.success) return { valid: true, request: parsed.data }
  const id = (message as { id?: unknown } | null | undefined)?.id
  return {
    valid: false,
    answer: {
      kind: 'error',
      id: typeof id === 'string' ? id : 'unknown',
      message: `invalid request: ${describeProblems(parsed.error)}`,
    },
  }
}

/** Every failed check with the path of its field, in one line. */
export function describeProblems(error: z.ZodError): string {
  return error.issues
    .map(({ path, message }) => (path.length > 0 ? `${path.join('.')}: ${message}` : message))
    .join('; ')
}
