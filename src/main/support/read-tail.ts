import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { errorText } from '../../shared/errors/error-text'

/** The end of a log, from the start of a line. Null when there is no such file. */
export function readTail(path: string, maxBytes = 2 * 1024 * 1024): string | null {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const { size } = fstatSync(file)
    const start = Math.max(0, size - maxBytes)
    const bytes = Buffer.alloc(size - start)
    const read = readSync(file, bytes, 0, bytes.length, start)
    const text = bytes.toString('utf8', 0, read)
    return start === 0 ? text : text.slice(text.indexOf('\n') + 1)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null
    return `(could not read ${path}: ${errorText(error)})`
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
