// Redis stores bytes. Which of them are a text?

const decoder = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** Null when the bytes are no valid UTF-8, so that encoding the text always returns the same bytes. */
export function tryUtf8(bytes: Uint8Array): string | null {
  try {
    return decoder.decode(bytes)
  } catch {
    return null
  }
}
