// Files that hold the user's statements and secrets are for their owner alone, also in a folder that others
// may read.

import { chmodSync, closeSync, existsSync, openSync } from 'node:fs'

export const OWNER_ONLY = 0o600

/** Creates the file when it is missing. */
export function createForOwner(path: string): void {
  if (existsSync(path)) keepForOwner(path)
  else closeSync(openSync(path, 'a', OWNER_ONLY))
}

/** Takes everybody else's rights away from a file that an earlier version may have created for all. */
export function keepForOwner(path: string): void {
  try {
    chmodSync(path, OWNER_ONLY)
  } catch {
    // It is missing, or belongs to somebody else, who then decides.
  }
}
