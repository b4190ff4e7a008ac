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
  return a.preRelease < b.preRelease ? -1 : 1
}

function parsed(version: string): { numbers: number[]; preRelease: string | undefined } {
  const [release = '', preRelease] = version.split('-')
  const parts = release.split('.')
  return { numbers: [0, 1, 2].map((index) => parseInt(parts[index] ?? '') || 0), preRelease }
}
