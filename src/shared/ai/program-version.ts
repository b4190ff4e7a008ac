// Which of two versions of a program is older? Only their first three numbers count.

const VERSION = /^v?(\d+)\.(\d+)\.(\d+)/

export function isVersion(text: string): boolean {
  return VERSION.test(text)
}

/** False when one of them is no version. */
export function isOlder(version: string, than: string): boolean {
  const [ours, theirs] = [version, than].map((text) => VERSION.exec(text)?.slice(1).map(Number))
  if (!ours || !theirs) return false
  const different = ours.findIndex((number, index) => number !== theirs[index])
  return different !== -1 && ours[different]! < theirs[different]!
}
