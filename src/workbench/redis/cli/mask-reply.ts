// What an audience may see of a reply in the Redis command line: no more than the key's own view shows.

/** Of a value that has this name. */
export type Mask = (name: string, text: string) => string

// Their replies are names, not names with their values.
const LISTS_NAMES = /^(?:KEYS|SCAN|RANDOMKEY|HKEYS|COMMAND|TYPE|EXISTS|ACL)$/
const CLIENT_ADDRESS = /\b(l?addr=)\S+/g

export function maskReply(command: string, text: string, mask: Mask): string {
  const [first = '', ...words] = command.match(/[^\s"']+/g) ?? []
  const name = first.toUpperCase()
  if (LISTS_NAMES.test(name)) return text
  if (name === 'CLIENT') return text.replace(CLIENT_ADDRESS, '$1•••')
  if (name === 'HVALS') words.push('password') // without their names, any of them may be one
  let before = ''
  // Each item begins with its place: "  1) ", and one within another list with several.
  return text
    .split(/^((?: *\d+\) )+)/m)
    .map((part, index) => {
      if (index % 2 === 1 || part === '') return part
      const value = part.replace(/\n$/, '')
      const shown = [...words, before].reduce((shown, word) => {
        return shown === value ? mask(word, value) : shown
      }, value)
      before = value
      return shown + part.slice(value.length)
    })
    .join('')
}
