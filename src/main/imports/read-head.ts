// The beginning of a text file, cut where a character ends.

import { open } from 'node:fs/promises'
import { endOfWholeCharacters, readUtf8 } from '../../shared/imports/read-utf8'

export interface FileHead {
  readonly text: string
  readonly size: number // of the whole file, in bytes
}

export async function readHead(path: string, limit: number): Promise<FileHead> {
  const file = await open(path, 'r')
  try {
    const { size } = await file.stat()
    const head = Buffer.alloc(Math.min(size, limit))
    let length = 0
    while (length < head.length) {
      const { bytesRead } = await file.read(head, length, head.length - length, length)
      if (bytesRead === 0) break // the file became shorter meanwhile
      length += bytesRead
    }
    const end = length < size ? endOfWholeCharacters(head, length) : length
    return { text: readUtf8(head.subarray(0, end)), size }
  } finally {
    await file.close()
  }
}
