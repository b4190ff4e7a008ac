// The reply to a command as the text that the command line prints. A page that opened a list of a million
// texts, or one text of their length, would stand still meanwhile, so that a long reply travels in pieces.

import { formatReply } from '../../shared/redis/format-reply'
import type { RedisCommandResult } from '../../shared/redis/records'
import { packText } from '../../shared/results/packed-text'

const LONGEST_WHOLE = 100_000

export function printReply(result: RedisCommandResult): RedisCommandResult {
  if (result.reply === null) return result
  const text = formatReply(result.reply)
  if (text.length <= LONGEST_WHOLE) return { ...result, reply: text }
  return { ...result, reply: '', rows: packText(text) }
}
