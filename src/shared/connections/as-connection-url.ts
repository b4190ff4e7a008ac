// The pages of hosting providers offer an address in several forms: as a URL, as a call of psql with it, for Java, and
// as "host=… user=…". All are turned into the URL here, so that one reader does for them.

/** Returns other texts as they are. */
export function asConnectionUrl(text: string): string {
  const call = text
    .trim()
    .replace(/^psql\s/, '')
    .trim()
  const isQuoted = /^["']/.test(call) && call.endsWith(call[0]!)
  const address = (isQuoted ? call.slice(1, -1).trim() : call).replace(/^jdbc:(?=\w+:\/\/)/i, '')
  const pairs = [...address.matchAll(PAIR)]
  const isWhole = pairs.map(([pair]) => pair).join('') === address
  if (!isWhole || !pairs.some(([, name]) => name === 'host')) return address
  const given = new Map(pairs.map(([, name, quoted, plain]) => [name!, unescaped(quoted ?? plain)]))
  const take = (name: string) => {
    const value = given.get(name) ?? ''
    given.delete(name)
    return value
  }
  const host = take('host')
  const port = take('port')
  const place = `${host.includes(':') ? `[${host}]` : host}${port && `:${port}`}`
  return `postgresql://${place}?${new URLSearchParams([...given])}`
}

const PAIR = /(\w+)\s*=\s*(?:'((?:[^'\\]|\\.)*)'|((?:[^\s'\\]|\\.)+))(?:\s+|$)/gsy

function unescaped(value = ''): string {
  return value.replace(/\\(.)/gs, '$1')
}
