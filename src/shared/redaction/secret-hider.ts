// Takes the values of secret variables out of statements and errors that already hold them.

import { dialectFor } from '../engines/sql-dialect'

/** Puts the variables back into a text in place of their secret values. */
export function secretHider(
  secrets: Readonly<Record<string, string>> = {},
  engine: string | undefined,
): (text: string) => string {
  const { quoteText } = dialectFor(engine)
  return (text) =>
    Object.entries(secrets).reduce((hidden, [name, secret]) => {
      const named = hidden.replaceAll(quoteText(secret), () => `:${name}`)
      if (secret.length < SHORTEST_SECRET) return named
      return withoutBeginning(
        named.replaceAll(secret, () => `:${name}`),
        secret,
        `:${name}`,
      )
    }, text)
}

/** Of a long value, servers quote only the beginning. */
function withoutBeginning(text: string, secret: string, variable: string): string {
  const head = secret.slice(0, SHORTEST_SECRET)
  let shown = ''
  let copied = 0
  for (let at = text.indexOf(head); at >= 0; at = text.indexOf(head, Math.max(at + 1, copied))) {
    let end = at + head.length
    while (end - at < secret.length && text[end] === secret[end - at]) end++
    if (!IS_CUT.test(text.slice(end, end + 12))) continue
    shown += text.slice(copied, at) + variable
    copied = end
  }
  return shown + text.slice(copied)
}

const SHORTEST_SECRET = 4 // without quotes, a shorter one would be found in every other word
const IS_CUT = /^(?:\.{3}|…|' at line \d)/
