/**
 * A Redis pattern as an expression that matches whole texts. `*` stands for any run of characters,
 * `?` for one, `[a-z]` and `[^a-z]` for one of a class, and a backslash takes away such a meaning.
 */
export function globToRegExp(glob: string): RegExp {
  // Each * takes the first place where the next piece fits and never tries another: that finds every
  // match, and a pattern with many stars cannot take for ever.
  const [first, ...pieces] = piecesBetweenStars(glob)
  const last = pieces.pop()
  if (last === undefined) return new RegExp(`^${first}$`, 'su')
  const middle = pieces.map((piece, index) => `(?=(.*?${piece}))\\${index + 1}`)
  return new RegExp(`^${first}${middle.join('')}.*${last}$`, 'su')
}

function piecesBetweenStars(glob: string): string[] {
  const pieces = ['']
  for (const [token] of glob.matchAll(/\\.|\[[^\]]*\]|./gsu)) {
    if (token === '*') pieces.push('')
    else pieces[pieces.length - 1] += oneCharacter(token)
  }
  return pieces
}

function oneCharacter(token: string): string {
  if (token === '?') return '.'
  if (token.length > 1 && token.startsWith('[')) return characterClass(token.slice(1, -1))
  return escaped(token.length > 1 && token.startsWith('\\') ? token.slice(1) : token)
}

function characterClass(content: string): string {
  const negated = content.startsWith('^')
  const members = [...(negated ? content.slice(1) : content).matchAll(/(.)-(.)|./gsu)].map(
    ([token, from, to]) => {
      if (from === undefined || to === undefined) return escaped(token)
      return from <= to ? `${escaped(from)}-${escaped(to)}` : `${escaped(to)}-${escaped(from)}`
    },
  )
  return `[${negated ? '^' : ''}${members.join('')}]`
}

/** By its number, no character has a meaning of its own. */
function escaped(character: string): string {
  return `\\u{${character.codePointAt(0)!.toString(16)}}`
}
