// Shortens the old and the new text of a cell, which stand side by side. When both are long and begin alike,
// one would otherwise read the same words twice, and not the change.

import type { CellText } from './cell-display'

const WIDEST_CELL_CHARS = 56 // both texts together, in the widest column
const CONTEXT_CHARS = 10 // shown of the common beginning

/** `fittingChars` is how much of both texts together is in sight. */
export function changeInView<Text extends CellText>(
  before: Text,
  after: Text,
  fittingChars = WIDEST_CELL_CHARS,
): readonly [Text | string, Text | string] {
  if (!before || !after || before === after) return [before, after]
  if (before.length + after.length <= fittingChars) return [before, after]
  let same = 0
  while (same < before.length && before[same] === after[same]) same++
  let start = same - Math.min(CONTEXT_CHARS, Math.floor(fittingChars / 4))
  if (isSecondHalf(before.charCodeAt(start))) start--
  return start > 1 ? [`…${before.slice(start)}`, `…${after.slice(start)}`] : [before, after]
}

/** Whether this is the second half of a character that takes two code units. */
function isSecondHalf(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff
}
