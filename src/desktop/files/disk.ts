// What `in-file-process.ts` offers for any path, as it runs in the file process. Nothing here minds being held by a
// drive that doesn't answer.

import { randomUUID } from 'node:crypto'
import {
  accessSync,
  chmodSync,
  closeSync,
  constants,
  fstatSync,
  fsyncSync,
  openSync,
  readdirSync,
  readSync,
  realpathSync,
  rmSync,
  statSync,
  type Stats,
  writeSync,
} from 'node:fs'
import { access, stat as statLater } from 'node:fs/promises'
import { basename, dirname, join, normalize } from 'node:path'
import { askEach } from './ask-each'
import { renameOver } from './rename-over'
import { beforeLastStep, FLUSH_WITHIN_MS, stillWorking } from './still-working'

const PART_BYTES = 64 * 1024

export interface FileFacts {
  readonly isFile: boolean
  readonly isFolder: boolean
  readonly size: number
  readonly changedAt: number
}

/** Those of the paths that exist, without those that lie on a drive that doesn't answer. */
export async function existing(paths: readonly string[]): Promise<string[]> {
  const answers = await askEach(paths, (path) => {
    return access(path).then(
      () => true,
      () => false,
    )
  })
  return paths.filter((path) => answers.get(path))
}

/** The first of the paths at which a program lies. Windows tells programs by their names alone. */
export async function findProgram(
  paths: readonly string[],
  platform: NodeJS.Platform,
): Promise<string | undefined> {
  const answers = await askEach(paths, async (path) => {
    try {
      if (platform !== 'win32') await access(path, constants.X_OK)
      return (await statLater(path)).isFile()
    } catch {
      return false
    }
  })
  return paths.find((path) => answers.get(path))
}

export interface FoundFile extends FileFacts {
  readonly canonicalPath: string
}

/** What is known of each path: undefined where nothing is, null where the drive doesn't answer. */
export async function lookUp(paths: readonly string[]): Promise<(FoundFile | null | undefined)[]> {
  const answers = await askEach(paths, (path) => statLater(path).catch(() => undefined))
  return paths.map((path) => {
    if (!answers.has(path)) return null
    const stats = answers.get(path)
    return stats && { ...factsOf(stats), canonicalPath: canonicalPath(path) }
  })
}

export function stat(path: string): FileFacts {
  return factsOf(statSync(path))
}

function factsOf(stats: Stats): FileFacts {
  return {
    isFile: stats.isFile(),
    isFolder: stats.isDirectory(),
    size: stats.size,
    changedAt: stats.mtimeMs,
  }
}

/**
 * One name for one file. Paths are compared by it wherever a choice of the user decides: a link that
 * is put in a chosen file's place later leads elsewhere, and so has another name.
 */
export function canonicalPath(path: string): string {
  const real = realPath(path)
  if (real) return real
  const folder = realPath(dirname(path)) // the file itself may be yet to come
  return folder ? join(folder, basename(path)) : normalize(path)
}

function realPath(path: string): string | undefined {
  stillWorking()
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}

export function readFile(path: string): Buffer {
  return Buffer.concat([...partsOf(path)])
}

export function readText(path: string): string {
  return readFile(path).toString('utf8')
}

/** The start of a file, and how long all of it is. */
export function readStart(path: string, limit: number): { bytes: Buffer; size: number } {
  const { size } = statSync(path)
  const parts: Buffer[] = []
  let length = 0
  for (const part of partsOf(path)) {
    parts.push(part)
    length += part.length
    if (length >= limit) break
  }
  return { bytes: Buffer.concat(parts).subarray(0, limit), size }
}

/** Fails for devices and pipes, which may never end. */
export function openToRead(path: string): number {
  const file = openSync(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)) // a pipe would wait for a writer
  const stats = fstatSync(file)
  if (stats.isFile() || stats.isDirectory()) return file
  closeSync(file)
  throw new Error(`${path} is a device or a pipe, not a file`)
}

/** Makes a new file, or empties the old one. */
export function openToWrite(path: string): number {
  return openSync(path, 'w')
}

export function writePart(_path: string, file: number, text: string): void {
  const bytes = Buffer.from(text)
  for (let written = 0; written < bytes.length;) {
    stillWorking()
    written += writeSync(file, bytes, written, Math.min(PART_BYTES, bytes.length - written))
  }
}

/** Fails when the drive could not take all that was written. */
export function closeWritten(_path: string, file: number): void {
  stillWorking(FLUSH_WITHIN_MS)
  closeSync(file)
}

/** What comes next in an open file; empty at its end. */
export function readPart(_path: string, file: number, mostBytes: number): Buffer {
  stillWorking()
  const part = Buffer.allocUnsafe(mostBytes)
  return part.subarray(0, readSync(file, part, 0, mostBytes, null))
}

function* partsOf(path: string): Generator<Buffer> {
  const file = openToRead(path)
  try {
    for (;;) {
      const part = readPart(path, file, PART_BYTES)
      if (part.length === 0) return
      yield part
    }
  } finally {
    closeSync(file)
  }
}

/**
 * Writes a file that holds all of the new bytes or all of the old ones, whatever happens meanwhile. A link goes
 * on leading to its file, which keeps its rights.
 */
export function replaceFile(path: string, bytes: Uint8Array): void {
  replaceWith(path, [bytes])
}

/** Removes the files beside this one that have its name and such an ending. */
export function removeBeside(path: string, ending: RegExp): void {
  const [folder, name] = [dirname(path), basename(path)]
  for (const other of readdirSync(folder)) {
    stillWorking()
    const isMeant = other.startsWith(name) && ending.test(other.slice(name.length))
    if (isMeant) rmSync(join(folder, other), { force: true })
  }
}

/** Moves a file to the path, also from another disk. */
export function moveFileTo(path: string, from: string): void {
  stillWorking()
  try {
    renameOver(from, path)
  } catch {
    replaceWith(path, partsOf(from))
    rmSync(from, { force: true })
  }
}

function replaceWith(path: string, parts: Iterable<Uint8Array>): void {
  const target = realPath(path) ?? path
  const before = statSync(target, { throwIfNoEntry: false })
  if (before) accessSync(target, constants.W_OK) // a read-only file could be replaced all the same
  const partial = join(dirname(target), `.ketrel-${randomUUID()}.tmp`)
  try {
    writeNewFile(partial, parts)
    if (before) chmodSync(partial, before.mode)
    beforeLastStep()
    renameOver(partial, target)
  } catch (error) {
    rmSync(partial, { force: true })
    throw error
  }
}

/** Fails when there is a file already. The bytes are on the disk when it returns. */
export function writeNewFile(path: string, parts: Iterable<Uint8Array>): void {
  stillWorking()
  const file = openSync(path, 'wx')
  try {
    for (const bytes of parts) {
      for (let written = 0; written < bytes.length;) {
        stillWorking()
        const length = Math.min(PART_BYTES, bytes.length - written)
        written += writeSync(file, bytes, written, length)
      }
    }
    stillWorking(FLUSH_WITHIN_MS)
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
  stillWorking()
}
