import { placesOfWord } from '../../base/places-of-word'

/** The address of a server, or dots while others may be looking. */
export function hostLabel(presenting: boolean, host: string, port?: number): string {
  if (presenting) return '•••'
  return port ? `${host}:${port}` : host
}

/**
 * Replaces the addresses in a text that a server has written, such as what it says of its clients. The name of a
 * host is one where the words around it say so: elsewhere `shop.orders` is a table.
 */
export function withoutAddresses(presenting: boolean, text: string): string {
  if (!presenting) return text
  const withNames = text.replace(IPV6, '•••').replace(IPV4, '•••')
  return [QUOTED_HOST, NAMED_HOST, URL_HOST]
    .reduce((shown, host) => shown.replace(host, '$1•••'), withNames)
    .replace(HOST_WITH_PORT, '•••')
    .replace(SILENT_NODES, (nodes) => nodes.replace(/[^\s,]+/g, '•••'))
}

/** Replaces names where they are words of their own: the host "db" is no part of "dbname". */
export function withoutWords(text: string, words: readonly string[]): string {
  // The longest first, so that "db.example.com" goes before "db", which would leave its end.
  return words.toSorted((one, other) => other.length - one.length).reduce(withoutWord, text)
}

function withoutWord(text: string, word: string): string {
  let shown = ''
  let end = 0
  for (const start of placesOfWord(text, word, /[\w-]/)) {
    shown += `${text.slice(end, start)}•••`
    end = start + word.length
  }
  return shown + text.slice(end)
}

const QUOTED_HOST =
  /(\b(?:host(?: ?name)?|server (?:at|on)|certificate for)(?:\s|[:=]\s?)["'“]|'@')[\w[][\w.:%\]-]{0,252}/gi
const NAMED_HOST =
  /(\b(?:host(?:name|addr)?(?:=|: )|(?:ENOTFOUND|EAI_AGAIN|ECONNREFUSED) ))[a-z\d][\w.-]{0,251}\w(?::\d{1,5})?/gi
const URL_HOST =
  /(\b[a-z][a-z\d+.-]{1,20}:\/\/(?:[^\s/@'"]{0,200}@)?)[a-z\d][\w.-]{0,252}(?::\d{1,5})?/gi
const HOST_WITH_PORT = /(?<![\w.-])[a-z\d][\w-]{0,62}(?:\.[\w-]{1,63}){1,8}:\d{3,5}(?![\w.])/gi

// In a cluster of containers, the names of the nodes have no dots.
const SILENT_NODES =
  /(?<=^|no answer from )(?:[\w-]+:\d+|•••)(?:, (?:[\w-]+:\d+|•••))*(?= do(?:es)? not answer|\))/gi

const IPV4 = /(?<![\w.])\d{1,3}(?:\.\d{1,3}){3}(?::\d{1,5})?(?!\w|\.\d)/g
// Either with "::" or with all eight groups, or a time of day would be one.
const IPV6 =
  /(?<![\w:.])\[?(?=[\da-f:]{0,35}::|(?:[\da-f]{1,4}:){7})(?:[\da-f]{0,4}:){2,8}(?:\d{1,3}(?:\.\d{1,3}){3}|[\da-f]{0,4})(?:%\w{1,15})?\]?(?::\d{1,5})?(?![\w:])/gi
