// The beginning of a text file, cut where a character ends.

import { open } from 'node:fs/promises'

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
    return { text: head.toString('utf8', 0, end), size }
  } finally {
    await file.close()
  }
}

/** Without the last character, of which some bytes may be missing. */
function endOfWholeCharacters(bytes: Buffer, length: number): number {
  let end = length
  while (end > 0 && (bytes[end - 1]! & 0b1100_0000) === 0b1000_0000) end--
  return end > 0 && bytes[end - 1]! >= 0b1100_0000 ? end - 1 : end
}
