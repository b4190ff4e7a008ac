// Is the last quote of a CSV file never closed? Where DuckDB fills up short rows, it drops such a cell with the rows
// that it swallowed, or even those after it. A file that is too large to be parsed first is searched from its end.

import { open } from 'node:fs/promises'
import { COMPRESSED } from '../../shared/data-files/data-file-kind'

const PIECE_BYTES = 4 * 1_024 * 1_024
const QUOTE = 0x22

export async function endsWithinQuotes(path: string, delimiter: string): Promise<boolean> {
  if (COMPRESSED.test(path)) return false
  const boundaries = new Set(Buffer.from(`\r\n${delimiter}`))
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const piece = Buffer.alloc(PIECE_BYTES)
    // The pieces overlap by two bytes, so that each quote is seen between its neighbours.
    for (let end = size; end > 0; end = end > PIECE_BYTES ? end - PIECE_BYTES + 2 : 0) {
      const start = Math.max(0, end - PIECE_BYTES)
      const { bytesRead } = await file.read(piece, 0, end - start, start)
      const text = piece.subarray(0, bytesRead)
      const isBoundary = (at: number) =>
        start + at < 0 || start + at >= size || boundaries.has(text[at]!)
      let at = text.lastIndexOf(QUOTE)
      for (; at >= 0; at = at > 0 ? text.lastIndexOf(QUOTE, at - 1) : -1) {
        const isAtEdge = (at === 0 && start > 0) || (at === bytesRead - 1 && end < size)
        if (isAtEdge) continue
        if (isBoundary(at + 1)) return false
        if (isBoundary(at - 1)) return true
      }
    }
    return false // each quote is a character like others: 5" pipe
  } finally {
    await file.close()
  }
}
