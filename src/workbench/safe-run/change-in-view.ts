// Shortens the old and the new text of a cell, which stand side by side. When both are long and begin alike,
// the cell would otherwise show the same words twice, and not the change.

const FITTING_CHARS = 56 // both texts together, in the widest column
const CONTEXT_CHARS = 10 // shown of the common beginning

export function changeInView(before: string, after: string): readonly [string, string] {
  if (before.length + after.length <= FITTING_CHARS) return [before, after]
  let same = 0
  while (same < before.length && before[same] === after[same]) same++
  let start = same - CONTEXT_CHARS
  if (isSecondHalf(before.charCodeAt(start))) start--
  return start > 1 ? [`…${before.slice(start)}`, `…${after.slice(start)}`] : [before, after]
}

/** Whether this is the second half of a character that takes two code units. */
function isSecondHalf(code: number): boolean {
  return code >= 0xdc00 && code <= 0xdfff
}
