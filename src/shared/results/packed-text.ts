// Packs a text of many megabytes for its way to the page. Opening it as one message would block the
// page, so it travels in pieces, as rows do.

import { packRows, type PackedRows } from './packed-rows'

const PIECE = 1_000

export function packText(text: string): PackedRows {
  return packRows(piecesOf(text).map((piece) => [piece]))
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
