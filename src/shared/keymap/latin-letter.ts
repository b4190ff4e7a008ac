// Which letter does a key press mean for a shortcut? On a keyboard with another alphabet,
// the Latin letter of that key.

export function latinLetter({
  key,
  code,
}: {
  readonly key: string
  readonly code: string
}): string {
  const isOtherAlphabet = /^\p{L}$/u.test(key) && !/^\p{Script=Latin}$/u.test(key)
  return (isOtherAlphabet ? code.replace('Key', '') : key).toLowerCase()
}
