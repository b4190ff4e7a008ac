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
function replaceBigInts(json: string, write: (digits: string) => string): string | undefined {
  if (!LONG_INTEGER.test(json)) return undefined
  const isRounded = (number: string) =>
    /^-?\d+$/.test(number) && !Number.isSafeInteger(Number(number))
  return replaceNumbers(json, isRounded, write)
}

/** Replaces the numbers for which `isMeant` is true. Undefined when there is none; fails on a text that is no JSON. */
export function replaceNumbers(
  json: string,
  isMeant: (number: string) => boolean,
  write: (number: string) => string,
): string | undefined {
  JSON.parse(json) // a syntax error is reported as it stands in the text, not behind our changes
  let rewritten = ''
  let copied = 0
  // Numbers lie between the strings, which are stepped over.
  for (let at = 0; at < json.length;) {
    const quote = json.indexOf('"', at)
    const end = quote < 0 ? json.length : quote
    // Most gaps are a comma or a colon.
    for (const found of end - at > 1 ? json.slice(at, end).matchAll(NUMBER) : []) {
      const [number] = found
      if (!isMeant(number)) continue
      const place = at + found.index
      rewritten += json.slice(copied, place) + write(number)
      copied = place + number.length
    }
    at = quote < 0 ? json.length : stringEnd(json, quote)
  }
  return copied === 0 ? undefined : rewritten + json.slice(copied)
}

function stringEnd(json: string, start: number): number {
  for (let quote = json.indexOf('"', start + 1); ; quote = json.indexOf('"', quote + 1)) {
    let before = quote
    while (json[before - 1] === '\\') before--
    if ((quote - before) % 2 === 0) return quote + 1
  }
}

const NUMBER = /-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/g
// May also stand in a string. A decimal does not look like this.
const LONG_INTEGER = /(?:^|[:[,])\s*-?\d{16,}\s*(?:[,\]}]|$)/
