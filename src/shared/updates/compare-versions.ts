// Which of two versions is newer? Negative when the first is older, 0 when neither is.

export function compareVersions(first: string, second: string): number {
  const a = parsed(first)
  const b = parsed(second)
  const difference = a.numbers
    .map((number, index) => number - (b.numbers[index] ?? 0))
    .find(Boolean)
  if (difference) return Math.sign(difference)
  if (a.preRelease === b.preRelease) return 0
  if (a.preRelease === undefined) return 1 // the release follows all that came before it
  if (b.preRelease === undefined) return -1
  return comparePreReleases(a.preRelease.split('.'), b.preRelease.split('.'))
}

/** Numbers count as numbers, so that beta.10 follows beta.9, and what is longer follows its beginning. */
function comparePreReleases(first: string[], second: string[]): number {
  const index = first.findIndex((part, at) => part !== second[at])
  if (index < 0) return -1 // the second one goes on
  const [one, other] = [first[index]!, second[index]]
  if (other === undefined) return 1
  if (isNumber(one) && isNumber(other)) return Math.sign(Number(one) - Number(other))
  if (isNumber(one) !== isNumber(other)) return isNumber(one) ? -1 : 1
  return one < other ? -1 : 1
}

const isNumber = (text: string) => /^\d+$/.test(text)

function parsed(version: string): { numbers: number[]; preRelease: string | undefined } {
  const [release = '', preRelease] = version.split(/-(.*)/s)
  const parts = release.split('.')
  return { numbers: [0, 1, 2].map((index) => parseInt(parts[index] ?? '') || 0), preRelease }
}
