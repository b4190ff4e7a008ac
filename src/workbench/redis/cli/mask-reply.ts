// What an audience may see of a reply in the Redis command line: no more than the key's own view shows.

import { withoutAddresses } from '../../store/presentation/host-label'
import { holdsPassword } from '../../store/stored/cli-history'
import { isPassword } from '../server/server-sections'

/** Masks a text if the name of its value, or the text itself, is sensitive. */
type Mask = (name: string, text: string) => string

// Their replies are names, not names with their values.
const LISTS_NAMES = /^(?:KEYS|SCAN|RANDOMKEY|HKEYS|COMMAND|TYPE|EXISTS)$/
const CLIENT_ADDRESS = /\b(l?addr=)\S+/g
const PASSWORD_HASH = /\b[\da-f]{64}\b/g // of a Redis user

/** Returns a command that was run, without what follows its name if that may hold a password. */
export function maskCommand(command: string): string {
  return holdsPassword(command) ? `${/^\S*/.exec(command)![0]} •••` : command
}

export function maskReply(command: string, text: string, mask: Mask): string {
  const [first = '', ...words] = command.match(/[^\s"']+/g) ?? []
  const name = first.toUpperCase()
  if (LISTS_NAMES.test(name)) return text
  if (name === 'CLIENT') return text.replace(CLIENT_ADDRESS, '$1•••')
  if (name === 'ACL') {
    if (words[0]?.toUpperCase() === 'GENPASS') return '•••'
    return text.replace(CLIENT_ADDRESS, '$1•••').replace(PASSWORD_HASH, '•••')
  }
  if (name === 'HVALS') words.push('password') // the reply has no names, so any of its values may be a password
  let before = ''
  // Each item begins with its place: "  1) ", and one within another list with several.
  return text
    .split(/^((?: *\d+\) )+)/m)
    .map((part, index) => {
      if (index % 2 === 1 || part === '') return part
      const value = part.replace(/\n$/, '')
      const shown = [...words, before].reduce((shown, word) => {
        return shown === value ? mask(isPassword(word) ? 'password' : word, value) : shown
      }, value)
      before = value
      return withoutAddresses(true, shown) + part.slice(value.length)
    })
    .join('')
}
