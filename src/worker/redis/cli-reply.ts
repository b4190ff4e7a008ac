// A reply as the command line shows it: texts, numbers and lists. What is no text, or has characters that nobody would
// see, stands escaped between double quotes, so that it can be copied into the next command.

import { escapeBytes } from '../../shared/redis/escape-bytes'
import { tryUtf8 } from '../../shared/redis/utf8'

export function cliReply(reply: unknown): unknown {
  if (reply === null || reply === undefined) return null
  if (reply instanceof Uint8Array) return visibleText(reply) ?? `"${escapeBytes(reply)}"`
  if (Array.isArray(reply)) return reply.map(cliReply)
  if (reply instanceof Error) return reply.message // one command of a script failed
  const number = Number(reply)
  return Number.isSafeInteger(number) ? number : reply // long ones come as texts
}

function visibleText(bytes: Uint8Array): string | null {
  const text = tryUtf8(bytes)
  return text !== null && !INVISIBLE.test(text) ? text : null
}

const INVISIBLE = /[\0-\x08\v\f\x0e-\x1f\x7f]/
