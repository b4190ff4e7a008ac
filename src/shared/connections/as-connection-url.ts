// The pages of hosting providers offer an address in several forms: as a URL, as a call of psql with it, for Java, and
// as "host=… user=…". All are turned into the URL here, so that one reader does for them.

/** Returns other texts as they are. */
export function asConnectionUrl(text: string): string {
  const call = text
    .trim()
    .replace(/^psql\s/, '')
    .trim()
  const [, , quoted] = /^(["'])((?:(?!\1).)*)\1$/s.exec(call) ?? []
  const address = (quoted ?? call).trim().replace(/^jdbc:(?=\w+:\/\/)/i, '')
  const pairs = [...address.matchAll(PAIR)]
  const isWhole = pairs.map(([pair]) => pair).join('') === address
  if (!isWhole || !pairs.some(([, name]) => name === 'host')) return address
  const given = new URLSearchParams()
  for (const [, name, quoted, plain] of pairs) given.set(name!, unescaped(quoted ?? plain))
  return `postgresql://?${given}`
}

const PAIR = /(\w+)\s*=\s*(?:'((?:[^'\\]|\\.)*)'|((?:[^\s'\\]|\\.)+))(?:\s+|$)/gsy

function unescaped(value = ''): string {
  return value.replace(/\\(.)/gs, '$1')
}
