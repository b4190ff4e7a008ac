import type { SentRequest } from './worker-request'

/** The id under which an export or import can be cancelled. */
export function jobIdOf(request: SentRequest): string | undefined {
  switch (request.kind) {
    case 'exportRows':
    case 'exportQuery':
      return request.jobId
    case 'importRun':
      return request.job.jobId
    default:
      return undefined
  }
}
