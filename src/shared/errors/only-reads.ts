// Did the server refuse a change because it takes none? One that has lost its place to another, in a failover, goes on
// to answer reads. The same is said by a replica, and in a session that the user has made read-only.

const OPTION_PREVENTS_STATEMENT = 1290 // of MySQL, for several options
const READ_ONLY_MODE = 1836

export function isOnlyReading(thrown: unknown): boolean {
  if (typeof thrown !== 'object' || thrown === null) return false
  const { onlyReads, code, sqlState = code, errno, message } = thrown as Record<string, unknown>
  if (errno === OPTION_PREVENTS_STATEMENT) return /--(?:super-)?read[-_]only/.test(String(message))
  return (
    onlyReads === true || // in another process
    sqlState === '25006' ||
    errno === READ_ONLY_MODE
  )
}
