// Remembers the address on the loopback interface from which the browser reads the page's files. It keeps
// compiled scripts only for an address that it has read before, so each start uses the last one again.
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shellLog } from '../shell-log'

const FILE = 'files-place.json'

export interface FilesPlace {
  readonly port: number // 0: any free one
  readonly path: string // not to be guessed by others who reach the port
}

export function newFilesPlace(): FilesPlace {
  return { port: 0, path: `/${randomBytes(24).toString('base64url')}` }
}

export function readFilesPlace(windowFolder: string): FilesPlace {
  try {
    const { port, path } = JSON.parse(readFileSync(join(windowFolder, FILE), 'utf8')) as FilesPlace
    return Number.isInteger(port) && /^\/[\w-]{32}$/.test(path) ? { port, path } : newFilesPlace()
  } catch {
    return newFilesPlace()
  }
}

export function saveFilesPlace(windowFolder: string, place: FilesPlace): void {
  try {
    mkdirSync(windowFolder, { recursive: true, mode: 0o700 })
    writeFileSync(join(windowFolder, FILE), JSON.stringify(place), { mode: 0o600 })
  } catch (error) {
    shellLog.warn("[ketrel] could not remember the address of the page's files:", error)
  }
}
