// JSON whose integers may be too large for a JavaScript number: 64-bit keys in documents, jsonb
// columns and imported files. A rounded key would name another row, so their digits are kept.

export function parseJsonKeepingBigInts(json: string): unknown {
  return parseJsonReportingBigInts(json).value
}

export function parseJsonReportingBigInts(json: string): { value: unknown; hadBigInts: boolean } {
  const rewritten = replaceBigInts(json, (digits) => `"${digits}"`)
  return { value: JSON.parse(rewritten ?? json), hadBigInts: rewritten !== undefined }
}

/**
 * The text with every integer that a number would round written by `write`; undefined when there is
 * none. Fails on a text that is no JSON.
 */
export function replaceBigInts(
  json: string,
  write: (digits: string) => string,
): string | undefined {
  if (!/\d{16}/.test(json)) return undefined
  JSON.parse(json) // a syntax error is reported as it stands in the text, not behind our changes
  let inString = false
  let found = false
  const rewritten = json.replace(ESCAPE_QUOTE_OR_NUMBER, (token) => {
    if (token === '"') inString = !inString
    if (inString || !/^-?\d+$/.test(token) || Number.isSafeInteger(Number(token))) return token
    found = true
    return write(token)
  })
  return found ? rewritten : undefined
}

// Strings are not matched whole: one with millions of escapes would exhaust the pattern's stack.
const ESCAPE_QUOTE_OR_NUMBER = /\\.|"|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/g
