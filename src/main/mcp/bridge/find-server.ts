// Where does the running Ketrel listen for MCP clients? Asked anew for every message, so that a new port or a
// new token needs no restart.

import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { usualDataFolder } from '../../../desktop/system/shell-facts'
import { PORT_FILE, TOKEN_FILE } from '../server/endpoint-files'

export interface Endpoint {
  readonly port: number
  readonly token: string
}

/** Undefined while no server runs. */
export function findServer(dataFolder: string): Endpoint | undefined {
  try {
    const { port, pid } = JSON.parse(readFileSync(join(dataFolder, PORT_FILE), 'utf8'))
    const token = readFileSync(join(dataFolder, TOKEN_FILE), 'utf8').trim()
    if (typeof pid !== 'number' || !(Number(port) >= 1) || token === '') return undefined
    process.kill(pid, 0) // throws when a crash left the file behind
    return { port: Number(port), token }
  } catch {
    return undefined
  }
}

/**
 * Finds the data folder for a bridge that was started by itself. Of the two spellings of its name,
 * one with a server comes first.
 */
export function findDataFolder(env = process.env, platform = process.platform): string {
  if (env.KETREL_USER_DATA) return env.KETREL_USER_DATA
  const usual = usualDataFolder(env, platform)
  const folders = [usual, join(dirname(usual), 'ketrel')]
  return folders.find((folder) => existsSync(join(folder, PORT_FILE))) ?? usual
}
