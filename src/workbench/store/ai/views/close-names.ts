// Which of the existing names may be meant by one that does not exist?

const MOST = 5
const LONGEST_SHIFT = 4 // a name that differs by more characters in length is another one

export function closeNames(name: string, candidates: readonly string[]): string[] {
  const wanted = name.toLowerCase()
  const scored = candidates.flatMap((candidate) => {
    const score = distance(wanted, candidate.toLowerCase())
    return score === undefined ? [] : [{ candidate, score }]
  })
  return scored
    .sort((a, b) => a.score - b.score)
    .slice(0, MOST)
    .map(({ candidate }) => candidate)
}

/** Returns undefined when the two names are not alike. */
function distance(wanted: string, candidate: string): number | undefined {
  if (candidate === wanted) return 0
  if (candidate.includes(wanted) || (wanted.length >= 3 && wanted.includes(candidate))) return 1
  const edits = editDistance(wanted, candidate)
  return edits <= Math.max(2, Math.floor(wanted.length / 3)) ? 1 + edits : undefined
}

/** Counts the letters that have to be added, removed or replaced. */
function editDistance(a: string, b: string): number {
  if (Math.abs(a.length - b.length) > LONGEST_SHIFT) return Infinity
  let above = Array.from({ length: b.length + 1 }, (_, column) => column)
  for (const [row, letter] of [...a].entries()) {
    const line = [row + 1]
    for (const [column, other] of [...b].entries()) {
      const replaced = above[column]! + (letter === other ? 0 : 1)
      line.push(Math.min(replaced, above[column + 1]! + 1, line[column]! + 1))
    }
    above = line
  }
  return above.at(-1)!
}
