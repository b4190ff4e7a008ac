// May this file be installed? Only as the signed manifest describes it, down to the last byte.

import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { basename } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { errorText } from '../../shared/errors/error-text'
import type { ManifestFile } from './manifest'

/** Returns why the file must not be installed, or undefined when it may. */
export async function fileFault(path: string, signed: ManifestFile): Promise<string | undefined> {
  const hash = createHash('sha512')
  try {
    await pipeline(createReadStream(path), hash)
  } catch (error) {
    return `could not read ${basename(path)} (${errorText(error)})`
  }
  if (hash.digest('base64') === signed.sha512) return undefined
  return `${basename(path)} does not match the signed sha512`
}
