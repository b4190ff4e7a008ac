// The order of names as people read them: "user-2" before "user-10", capitals beside small letters.
//
// The browser's own comparison knows that order, but is so slow that a hundred thousand names would hold up the
// window. It is asked once for the order of the plain characters, and afterwards only for others.

const { compare } = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Two names are never equal unless they are the same. */
export function naturalCompare(one: string, other: string): number {
  return compareAsRead(one, other) || (one < other ? -1 : one > other ? 1 : 0)
}

const plain = Array.from({ length: 0x7f - 0x20 }, (_, index) => String.fromCharCode(0x20 + index))
const inOrder = plain.toSorted(compare)
const ranks = new Uint8Array(0x7f) // 0 for characters that are not plain
for (const letter of plain) {
  // A capital has the rank of its small letter.
  const place = inOrder.findIndex((candidate) => compare(candidate, letter) === 0)
  ranks[letter.charCodeAt(0)] = place + 1
}

function compareAsRead(one: string, other: string): number {
  let at = 0
  let otherAt = 0
  while (at < one.length && otherAt < other.length) {
    if (isDigit(one, at) && isDigit(other, otherAt)) {
      while (one[at] === '0' && isDigit(one, at + 1)) at++
      while (other[otherAt] === '0' && isDigit(other, otherAt + 1)) otherAt++
      const end = endOfNumber(one, at)
      const otherEnd = endOfNumber(other, otherAt)
      if (end - at !== otherEnd - otherAt) return end - at - (otherEnd - otherAt)
      for (; at < end; at++, otherAt++) {
        const difference = one.charCodeAt(at) - other.charCodeAt(otherAt)
        if (difference !== 0) return difference
      }
      continue
    }
    const rank = ranks[one.charCodeAt(at++)]
    const otherRank = ranks[other.charCodeAt(otherAt++)]
    if (!rank || !otherRank) return compare(one, other)
    if (rank !== otherRank) return rank - otherRank
  }
  return one.length - at - (other.length - otherAt)
}

function endOfNumber(text: string, start: number): number {
  let end = start
  while (isDigit(text, end)) end++
  return end
}

function isDigit(text: string, at: number): boolean {
  const code = text.charCodeAt(at) // NaN after the end
  return code >= 0x30 && code <= 0x39
}
