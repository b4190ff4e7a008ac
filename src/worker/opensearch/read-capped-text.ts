// Reads the whole body of an answer, unless it would fill the memory.

import type { Readable } from 'node:stream'

export const MAX_RESPONSE_BYTES = 64 * 1024 * 1024

export class ResponseTooLargeError extends Error {
  override readonly name = 'ResponseTooLargeError'

  constructor(maxBytes: number) {
    super(
      `The response is larger than ${Math.round(maxBytes / 1024 / 1024)} MB and was dropped. Narrow the ` +
        'request: use filter_path, a smaller size, or a more specific index.',
    )
  }
}

export async function readCappedText(stream: Readable, maxBytes: number): Promise<string> {
  const chunks: Buffer[] = []
  let bytes = 0
  for await (const chunk of stream as AsyncIterable<Buffer | string>) {
    const read = typeof chunk === 'string' ? Buffer.from(chunk) : chunk
    bytes += read.length
    if (bytes > maxBytes) throw new ResponseTooLargeError(maxBytes) // which also ends the stream
    chunks.push(read)
  }
  return Buffer.concat(chunks).toString('utf8')
}
