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
      return secret.length < SHORTEST_SECRET ? named : named.replaceAll(secret, () => `:${name}`)
    }, text)
}

const SHORTEST_SECRET = 4 // without quotes, a shorter one would be found in every other word
