// The bytes of a text file as text. A file in another encoding would be imported with its umlauts lost for
// good, so it is refused.

export const NOT_UTF8 =
  'The file is not UTF-8 text, so some of its characters would be lost. Save it as UTF-8 and choose that file.'

export class NotUtf8Error extends Error {
  /** `readable` is the text before the first fault. */
  constructor(readonly readable: string) {
    super(NOT_UTF8)
  }
}

export function readUtf8(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    const [readable = ''] = new TextDecoder('utf-8', { ignoreBOM: true })
      .decode(bytes)
      .split('\uFFFD', 1)
    throw new NotUtf8Error(readable)
  }
}

const MOST_BYTES = 4 // of one character

/** How many of the bytes make whole characters. The last character is left out when it has several bytes. */
export function endOfWholeCharacters(bytes: Uint8Array, length = bytes.length): number {
  let end = length
  const isInside = () => (bytes[end - 1]! & 0b1100_0000) === 0b1000_0000
  while (end > 0 && length - end < MOST_BYTES && isInside()) end--
  return end > 0 && bytes[end - 1]! >= 0b1100_0000 ? end - 1 : end
}
