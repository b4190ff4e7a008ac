// One value or element of a key on its way to the screen: a text as it is, bytes in Base64, and of a large
// one only the beginning.

import type { RedisCell } from '../../shared/redis/records'
import { tryUtf8 } from '../../shared/redis/utf8'
import { asBytes } from './replies'

export const MAX_ELEMENT_BYTES = 65_536

/** `totalBytes` is the size of the whole value when the reply is only its beginning. */
export function encodeCell(
  reply: unknown,
  maxBytes = MAX_ELEMENT_BYTES,
  totalBytes?: number,
): RedisCell {
  if (reply === null || reply === undefined) return null
  const bytes = asBytes(reply)
  const $bytes = totalBytes ?? bytes.length
  if (bytes.length <= maxBytes && $bytes <= bytes.length) {
    return tryUtf8(bytes) ?? { $binary: bytes.toString('base64'), $bytes }
  }
  const head = bytes.subarray(0, maxBytes)
  // The cut may have split a character, which has up to four bytes.
  for (let cut = 0; cut < Math.min(4, head.length); cut++) {
    const $text = tryUtf8(head.subarray(0, head.length - cut))
    if ($text !== null) return { $text, $bytes, $truncated: true }
  }
  return { $binary: head.toString('base64'), $bytes, $truncated: true }
}

/** How much the cell adds to the size of a page. */
export function cellCost(cell: RedisCell): number {
  if (cell === null) return 0
  if (typeof cell === 'string') return cell.length
  return ('$text' in cell ? cell.$text : cell.$binary).length + 32
}
