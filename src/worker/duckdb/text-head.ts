// The beginning of a text file, which may be compressed, cut where a character ends.

import { createReadStream } from 'node:fs'
import { createGunzip } from 'node:zlib'
import { COMPRESSED } from '../../shared/data-files/data-file-kind'
import type { TextHead } from '../../shared/imports/csv-layout'
import { endOfWholeCharacters, readUtf8 } from '../../shared/imports/read-utf8'

export async function textHead(path: string, bytes: number): Promise<TextHead> {
  const file = createReadStream(path)
  const stream = COMPRESSED.test(path) ? file.pipe(createGunzip()) : file
  // pipe does not pass errors on: without this, a failed read would leave the loop waiting for
  // gunzip.
  file.on('error', (error) => stream.destroy(error))
  const pieces: Buffer[] = []
  let length = 0
  try {
    for await (const piece of stream as AsyncIterable<Buffer>) {
      pieces.push(piece)
      length += piece.length
      // Only a piece beyond the limit ends the loop, so a text of exactly that many bytes still
      // counts as whole.
      if (length > bytes) break
    }
  } finally {
    // Leaving the loop early destroys the stream that it reads, which may be the gunzip and not
    // the file behind it.
    file.destroy()
  }
  const isWhole = length <= bytes
  const head = Buffer.concat(pieces).subarray(0, bytes)
  const text = readUtf8(isWhole ? head : head.subarray(0, endOfWholeCharacters(head)))
  return { text: text.replace(/^\uFEFF/, ''), isWhole }
}
