// The reply to a command as the text that the command line prints. A page that opened a list of a million texts, or
// one text of their length, would stand still meanwhile, so that a long reply travels in pieces, as rows do.

import { formatReply } from '../../shared/redis/format-reply'
import type { RedisCommandResult } from '../../shared/redis/records'
import { packRows } from '../../shared/results/packed-rows'

const LONGEST_WHOLE = 100_000
const PIECE = 1_000

export function printReply(result: RedisCommandResult): RedisCommandResult {
  if (result.reply === null) return result
  const text = formatReply(result.reply)
  if (text.length <= LONGEST_WHOLE) return { ...result, reply: text }
  return { ...result, reply: '', rows: packRows(piecesOf(text).map((piece) => [piece])) }
}

function piecesOf(text: string): string[] {
  const pieces: string[] = []
  for (let start = 0; start < text.length;) {
    const isCutInCharacter = (text.codePointAt(start + PIECE - 1) ?? 0) > 0xffff
    const end = start + PIECE + (isCutInCharacter ? 1 : 0)
    pieces.push(text.slice(start, end))
    start = end
  }
  return pieces
}
