// Has a file changed since it was last looked at? Its size and time tell, and for a SQLite file those of the log
// beside it, where the newest changes lie.

import { stat } from 'node:fs/promises'

/** Returns a text that differs after each change of the file; empty when the file is gone. */
export async function fileState(path: string): Promise<string> {
  const parts = await Promise.all(
    [path, `${path}-wal`].map((file) => stat(file, { bigint: true }).catch(() => undefined)),
  )
  return parts[0] ? parts.map((found) => found && `${found.size} ${found.mtimeNs}`).join() : ''
}
