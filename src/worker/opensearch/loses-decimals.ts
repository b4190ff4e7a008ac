// Would a number of this JSON text change if it were read and written again? Documents may hold more digits
// than a JavaScript number, and saving one field must not alter the others.

export function losesDecimals(json: string): boolean {
  if (!/[\d.]{17}|\d[eE][+-]?\d/.test(json)) return false
  let inString = false
  for (const [token] of json.matchAll(ESCAPE_QUOTE_OR_DECIMAL)) {
    if (token === '"') inString = !inString
    // Fifteen digits always survive.
    else if (!inString && (token.length > 16 || /e/i.test(token)) && isRounded(token)) return true
  }
  return false
}

// Integers are left out: the parser of the text keeps all their digits.
const ESCAPE_QUOTE_OR_DECIMAL = /\\.|"|-?(?<!\d)\d+(?:\.\d+(?:[eE][+-]?\d+)?|[eE][+-]?\d+)/g

function isRounded(number: string): boolean {
  return valueOf(number) !== valueOf(String(Number(number)))
}

/** One text for each value: 1.50, 1.5 and 15e-1 are the same. */
function valueOf(number: string): string {
  const [, sign = '', whole = '', fraction = '', exponent = '0'] =
    /^(-?)(\d+)(?:\.(\d+))?(?:e([+-]?\d+))?$/i.exec(number) ?? []
  const digits = (whole + fraction).replace(/^0+/, '')
  const significant = digits.replace(/(?<!0)0+$/, '')
  if (significant === '') return '0'
  const power = Number(exponent) - fraction.length + digits.length - significant.length
  return `${sign}${significant}e${power}`
}
