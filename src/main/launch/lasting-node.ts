// Names the running Node.js by a path that an update leaves in place. Homebrew deletes the folder of the old version,
// while we go on starting processes with it, and outside AI clients keep the path for good.

import { existsSync } from 'node:fs'

const lasting = lastingPath(process.execPath)
if (existsSync(lasting)) process.execPath = lasting

/** Homebrew keeps a link to the newest version of each formula. */
export function lastingPath(program: string): string {
  return program.replace(/\/Cellar\/([^/]+)\/[^/]+\//, '/opt/$1/')
}
