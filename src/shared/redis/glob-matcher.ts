// Does a name match a Redis pattern? `*` stands for any run of characters, `?` for one, `[a-z]` and
// `[^a-z]` for one of a class, and a backslash takes away such a meaning.

export function globMatcher(glob: string): (text: string) => boolean {
  const parts = partsOf([...glob])
  return (text) => matches(parts, [...text])
}

type Part = '*' | ((character: string) => boolean)

/** When a part does not fit, only the last star takes one character more: many stars cost no more than one. */
function matches(parts: readonly Part[], characters: readonly string[]): boolean {
  let next = 0
  let lastStar = -1
  let starEnd = 0
  for (let at = 0; at < characters.length;) {
    const part = parts[next]
    if (part === '*') {
      lastStar = next++
      starEnd = at
    } else if (part?.(characters[at]!)) {
      next++
      at++
    } else if (lastStar >= 0) {
      next = lastStar + 1
      at = ++starEnd
    } else return false
  }
  return parts.slice(next).every((part) => part === '*')
}

function partsOf(glob: readonly string[]): Part[] {
  const parts: Part[] = []
  const lastBracket = glob.lastIndexOf(']')
  for (let at = 0; at < glob.length; at++) {
    const character = glob[at]!
    if (character === '*') parts.push('*')
    else if (character === '?') parts.push(() => true)
    else if (character === '[' && at < lastBracket) {
      const end = glob.indexOf(']', at)
      parts.push(characterClass(glob.slice(at + 1, end)))
      at = end
    } else {
      const isEscape = character === '\\' && at + 1 < glob.length
      const meant = isEscape ? glob[++at] : character
      parts.push((other) => other === meant)
    }
  }
  return parts
}

function characterClass(content: readonly string[]): (character: string) => boolean {
  const isNegated = content[0] === '^'
  const ranges: (readonly [from: number, to: number])[] = []
  for (let at = isNegated ? 1 : 0; at < content.length; at++) {
    const from = content[at]!.codePointAt(0)!
    const isRange = content[at + 1] === '-' && at + 2 < content.length
    const to = isRange ? content[(at += 2)]!.codePointAt(0)! : from
    ranges.push([Math.min(from, to), Math.max(from, to)])
  }
  return (character) => {
    const code = character.codePointAt(0)!
    return ranges.some(([from, to]) => from <= code && code <= to) !== isNegated
  }
}
