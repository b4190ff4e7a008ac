// Puts numbered placeholders in the place of hosts, people and addresses: one host is "host-1" in every file of
// a bundle, so that whoever reads it can still follow what happened.

import { ConnectionEngine } from '../../shared/connections/connection-config'
import { isKeptHost, type BundleIdentities } from './identities'

export interface PrivacyFilter {
  readonly text: (text: string) => string
  readonly host: (name: string) => string
  readonly user: (name: string) => string
}

const SHORTEST_USER = 3 // shorter names are in every other word
const HOME_FOLDER = /(\/home\/|\/Users\/|[A-Za-z]:\\{1,2}Users\\{1,2})[^/\\\s"'`]+/g
const EMAIL = /[A-Za-z0-9._%+-]{1,64}@[A-Za-z0-9-]+(?:\.[A-Za-z0-9-]+)+/g
const IPV4 = /\b\d{1,3}(?:\.\d{1,3}){3}\b/g
const BRACKETED_IPV6 = /\[([0-9a-fA-F.]*:[0-9a-fA-F:.]*)\]/g
const BARE_IPV6 = /(?:(?<![\w:.])|(?<=[a-zA-Z_]:)(?!:))[0-9a-fA-F:]{3,39}(?![\w:])/g // and not the end of DB::Exception
// Logins and hosts in addresses are hidden even when no connection has them: a log also names
// servers that were never saved.
const URL_LOGIN = /(?<=:\/\/)([^\s:/?#@"'<>]+)(?=(?::[^\s/?#@"'<>]*)?@)/g
const URL_HOST = /(?<=:\/\/(?:[^\s/?#@"'<>]*@)?)(?![^\s/?#"'<>]*@)[a-z0-9](?:[\w.-]*\w)?/gi
const PLACEHOLDER = /^(?:host|user|ip|email)-\d+$/
const DOTTED_WORD =
  /(?<![\w./@-])[A-Za-z0-9](?:[A-Za-z0-9-]*[A-Za-z0-9])?(?:\.[A-Za-z0-9](?:[A-Za-z0-9-]*[A-Za-z0-9])?)+(?![\w-])/g

export function createPrivacyFilter({ hosts, users }: BundleIdentities): PrivacyFilter {
  const placeholders = { host: new Map(), user: new Map(), ip: new Map(), email: new Map() }
  function hidden(kind: keyof typeof placeholders, name: string): string {
    const known: Map<string, string> = placeholders[kind]
    const key = name.toLowerCase()
    const placeholder = known.get(key) ?? `${kind}-${known.size + 1}`
    known.set(key, placeholder)
    return placeholder
  }
  // A usual name such as postgres would make "engine": "user-1" of every line that names the engine.
  const userNames = users.filter((name) => name.length >= SHORTEST_USER && !isEngineName(name))

  return {
    host: (name) => (isKeptHost(name) ? name : hidden('host', name)),
    user: (name) => (name === '' ? name : hidden('user', name)),
    text(text) {
      let shown = text
      // "Ann Lee" as a whole, before her folder loses the first half.
      for (const name of userNames) {
        if (name.includes(' ')) shown = replaceWord(shown, name, hidden('user', name))
      }
      shown = shown
        .replace(HOME_FOLDER, '$1<user>')
        .replace(EMAIL, (address) => hidden('email', address))
      for (const name of hosts) shown = replaceWord(shown, name, hidden('host', name))
      shown = shown
        .replace(URL_LOGIN, (name) =>
          PLACEHOLDER.test(name) || isEngineName(name) ? name : hidden('user', name),
        )
        .replace(URL_HOST, (name) =>
          PLACEHOLDER.test(name) || isKeptHost(name) || /^[\d.]+$/.test(name)
            ? name
            : hidden('host', name),
        )
        .replace(IPV4, (address) => (isKeptHost(address) ? address : hidden('ip', address)))
        .replace(BRACKETED_IPV6, (whole, address: string) =>
          isLoopback(address) ? whole : hidden('ip', address),
        )
        .replace(BARE_IPV6, (run) => (isIpv6(run) && !isLoopback(run) ? hidden('ip', run) : run))
        .replace(DOTTED_WORD, (word) => (looksLikeHostName(word) ? hidden('host', word) : word))
      for (const name of userNames) shown = replaceWord(shown, name, hidden('user', name))
      return shown
    },
  }
}

export function looksLikeHostName(word: string): boolean {
  const labels = word.toLowerCase().split('.')
  const ending = labels.at(-1) ?? ''
  if (/^\d+$/.test(ending) || NOT_A_TLD.has(ending) || labels.every((label) => /^\d+$/.test(label)))
    return false
  if (COMMON_TLD.has(ending)) return true
  const isVersion = labels.slice(0, 2).every((label) => /^\d+$/.test(label)) // 6.1.0-18-amd64
  return !isVersion && labels.length >= 3 && word === word.toLowerCase()
}

function isEngineName(name: string): boolean {
  return (ConnectionEngine.options as readonly string[]).includes(name.toLowerCase())
}

/** Replaces a name in any letter case, but not within a longer word. JSON doubles the backslashes of a name. */
function replaceWord(text: string, name: string, placeholder: string): string {
  const spellings = new Set([name, name.replaceAll('\\', '\\\\')])
  for (const spelling of spellings) {
    const [searched, wanted] = [lowerCase(text), lowerCase(spelling)]
    let shown = ''
    let copied = 0
    for (let at = searched.indexOf(wanted); at >= 0; at = searched.indexOf(wanted, at + 1)) {
      const end = at + wanted.length
      if (at < copied || /[\w-]/.test(`${text[at - 1] ?? ''}${text[end] ?? ''}`)) continue
      shown += text.slice(copied, at) + placeholder
      copied = end
    }
    text = shown + text.slice(copied)
  }
  return text
}

/** Returns the text in lower case, with each letter in its place: some letters become two in lower case. */
function lowerCase(text: string): string {
  const lower = text.toLowerCase()
  return lower.length === text.length
    ? lower
    : text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase())
}

/** Whether the text is an IPv6 address, and not a time of day or a word of hexadecimal letters. */
function isIpv6(run: string): boolean {
  const groups = run.split(':')
  return groups.every((group) => group.length <= 4) && (run.includes('::') || groups.length === 8)
}

function isLoopback(address: string): boolean {
  return ['::', '::1', '0:0:0:0:0:0:0:1'].includes(address)
}

const NOT_A_TLD = new Set(
  (
    'log json txt zip db sqlite md html css png svg exe dll so sh yml yaml xml old pdf csv sql lock pid conf ' +
    'cfg ini tmp bak map wasm plist dmg pkg duckdb parquet ndjson tsv key pem crt sock dump sample ' +
    'js mjs cjs ts tsx node deb'
  ).split(' '),
)

const COMMON_TLD = new Set(
  (
    'com net org io dev co cloud corp internal local lan intranet home ai app info biz edu gov us uk de fr eu ' +
    'in jp cn ru br au ca nl se ch es it xyz tech online site aws'
  ).split(' '),
)
