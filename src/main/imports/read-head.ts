// The beginning of a text file, cut where a character ends.

import { files } from '../../desktop/files/in-file-process'
import { endOfWholeCharacters, readUtf8 } from '../../shared/imports/read-utf8'

export interface FileHead {
  readonly text: string
  readonly size: number // of the whole file, in bytes
}

export async function readHead(path: string, limit: number): Promise<FileHead> {
  const { bytes, size } = await files.readStart(path, limit)
  const end = bytes.length < size ? endOfWholeCharacters(bytes, bytes.length) : bytes.length
  return { text: readUtf8(bytes.subarray(0, end)), size }
}
