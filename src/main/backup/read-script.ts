// The bytes of a restore script as they come from the disk, unpacked where it is compressed. Nothing of it is
// held, however large it is.

import { Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { readInParts } from '../../desktop/files/in-file-process'
import { errorText } from '../../shared/errors/error-text'

/** Fails with a sentence for the user when the file cannot be read or unpacked to its end. */
export async function* readScript(path: string, gunzip: boolean): AsyncGenerator<Uint8Array> {
  const file = Readable.from(readInParts(path), { objectMode: false })
  const source = gunzip ? file.pipe(createGunzip()) : file
  if (source !== file) file.on('error', (error) => source.destroy(error))
  try {
    yield* source
  } catch (cause) {
    const isPacking = (cause as NodeJS.ErrnoException).code?.startsWith('Z_')
    const what = isPacking ? 'decompress' : `read ${path}`
    throw new Error(`Cannot ${what}: ${errorText(cause)}`, { cause })
  } finally {
    file.destroy()
  }
}
