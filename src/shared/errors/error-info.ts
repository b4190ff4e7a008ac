// The codes that a failure carried. Only its message and these cross to another process, so every
// process reads them from a thrown value in the same way.

import { z } from 'zod'
import { isOnlyReading } from './only-reads'
import { isWrittenByRoutine } from './written-by-routine'

export const ErrorInfoSchema = z.object({
  code: z.string().optional(),
  errno: z.number().optional(),
  sqlstate: z.string().optional(),
  status: z.number().optional(), // of a failed HTTP request
  name: z.string().optional(),
  type: z.string().optional(),
  syscall: z.string().optional(),
  level: z.string().optional(), // where the SSH client failed
  hostKey: z.enum(['changed', 'unknown']).optional(),
  forwardError: z.string().optional(), // of a refused SSH port forward
  source: z.enum(['ssh', 'driver']).optional(),
  editIndex: z.number().optional(), // which of a batch of edits failed, from 0
  reached: z.enum(['tls', 'login']).optional(), // how far a connect had come
  byRoutine: z.literal(true).optional(), // a trigger or a routine wrote the message
  onlyReads: z.literal(true).optional(), // the server takes no changes
})
export type ErrorInfoSchema = z.infer<typeof ErrorInfoSchema>

const SHORT = 200

/** Undefined when the thrown value carries no code. Nested errors are not looked into. */
export function errorInfoOf(thrown: unknown): ErrorInfoSchema | undefined {
  if (typeof thrown !== 'object' || thrown === null) return undefined
  const failure = thrown as Record<string, unknown>
  const meta = failure.meta as Record<string, unknown> | null | undefined
  const found: ErrorInfoSchema = {
    code: shortText(failure.code),
    errno: finiteNumber(failure.errno),
    sqlstate: shortText(failure.sqlState) ?? shortText(failure.sqlstate),
    status:
      finiteNumber(failure.statusCode) ??
      finiteNumber(failure.status) ??
      finiteNumber(meta?.statusCode),
    name: failure.name === 'Error' ? undefined : shortText(failure.name),
    type: shortText(failure.type),
    syscall: shortText(failure.syscall),
    level: shortText(failure.level),
    hostKey: oneOf(['changed', 'unknown'], failure.hostKey),
    forwardError: shortText(failure.forwardError),
    source: oneOf(['ssh', 'driver'], failure.source),
    editIndex: finiteNumber(failure.editIndex),
    reached: oneOf(['tls', 'login'], failure.reached),
    byRoutine: isWrittenByRoutine(failure) || undefined,
    onlyReads: isOnlyReading(failure) || undefined,
  }
  const present = Object.entries(found).filter(([, value]) => value !== undefined)
  return present.length > 0 ? Object.fromEntries(present) : undefined
}

function shortText(value: unknown): string | undefined {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value)
  return typeof value === 'string' && value !== '' ? value.slice(0, SHORT) : undefined
}

function finiteNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined
}

function oneOf<T>(words: readonly T[], value: unknown): T | undefined {
  return words.find((word) => word === value)
}
