// The two files in the data folder by which a program of the same user finds the MCP server: the token that
// opens it, and the port on which it listens while there is one.

import { randomBytes } from 'node:crypto'
import { chmodSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { writeFileAtomic } from '../../files/write-file-atomic'

export const TOKEN_FILE = 'mcp-token'
export const PORT_FILE = 'mcp.json'

const TOKEN = /^[\w-]{43}$/ // 32 bytes as base64url

/** The stored token, or a new one where none can be read. */
export function loadOrCreateToken(folder: string): string {
  const path = join(folder, TOKEN_FILE)
  try {
    const token = readFileSync(path, 'utf8').trim()
    if (TOKEN.test(token)) {
      chmodSync(path, 0o600) // a backup may have brought it back readable for everyone
      return token
    }
  } catch {
    // There is none yet.
  }
  return regenerateToken(folder)
}

export function regenerateToken(folder: string): string {
  const token = randomBytes(32).toString('base64url')
  writeFileAtomic(join(folder, TOKEN_FILE), `${token}\n`)
  return token
}

export function writePortFile(folder: string, port: number): void {
  writeFileAtomic(join(folder, PORT_FILE), JSON.stringify({ port, pid: process.pid }))
}

export function removePortFile(folder: string): void {
  rmSync(join(folder, PORT_FILE), { force: true })
}
