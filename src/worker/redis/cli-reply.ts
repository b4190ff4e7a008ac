// A reply as the command line shows it: texts, numbers and lists. Bytes that are no text stand escaped
// between double quotes.

import { escapeBytes } from '../../shared/redis/escape-bytes'
import { tryUtf8 } from '../../shared/redis/utf8'

export function cliReply(reply: unknown): unknown {
  if (reply === null || reply === undefined) return null
  if (reply instanceof Uint8Array) return tryUtf8(reply) ?? `"${escapeBytes(reply)}"`
  if (Array.isArray(reply)) return reply.map(cliReply)
  if (reply instanceof Error) return reply.message // one command of a script failed
  const number = Number(reply)
  return Number.isSafeInteger(number) ? number : reply // long ones come as texts
}
