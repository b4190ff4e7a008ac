// Where does a read of streams say how long it waits? Its option BLOCK stands behind the names of group and
// consumer and before those of the streams, and any of these may be called "block" too.

/** -1 for a read that does not wait, and for every other command. */
export function blockTimeoutPosition(words: readonly string[]): number {
  const upperCase = words.map((word) => word.toUpperCase())
  const firstOption = { XREAD: 1, XREADGROUP: 4 }[upperCase[0] ?? '']
  if (firstOption === undefined) return -1
  const block = upperCase.indexOf('BLOCK', firstOption)
  const isOption = block !== -1 && block < upperCase.indexOf('STREAMS', firstOption)
  return isOption ? block + 1 : -1
}
