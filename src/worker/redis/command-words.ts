// The words of a command that the user typed. Those with bytes that are no text arrive in the wire form of such a key.

import { tryUtf8 } from '../../shared/redis/utf8'
import { decodeKey, isBinaryKey } from '../../shared/redis/wire-key'
import type { Command, Word } from './commands'

export type CommandWords = readonly [name: string, ...args: string[]]

/**
 * Returns the command as it is sent. A wire form that stands for a plain text stays as it is, so that no word can
 * get past the checks of the command, which compare texts.
 */
export function withBytes([name, ...args]: CommandWords): Command {
  return [name, ...args.map(asSent)]
}

function asSent(word: string): Word {
  if (!isBinaryKey(word)) return word
  const bytes = Buffer.from(decodeKey(word) as Uint8Array)
  return bytes[0] === 0 || tryUtf8(bytes) === null ? bytes : word
}
