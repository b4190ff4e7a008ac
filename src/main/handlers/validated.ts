// What the page sent, once it is known to be what it should be; otherwise one sentence on what is wrong.

import type { z } from 'zod'
import { describeProblems } from '../../shared/protocol/read-worker-request'

export function validated<Schema extends z.ZodType>(
  schema: Schema,
  sent: unknown,
): z.output<Schema> {
  const parsed = schema.safeParse(sent)
  if (parsed.success) return parsed.data
  throw new Error(`Ketrel did not accept this request: ${describeProblems(parsed.error)}`)
}

export function requireId(sent: unknown): string {
  if (typeof sent === 'string') return sent
  throw new Error('id must be a string')
}
