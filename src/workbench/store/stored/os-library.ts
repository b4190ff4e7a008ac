// The searches, statements and requests that were run or saved, as they outlive the window.

import { isRecord } from '../../../shared/is-record'
import { sensitiveKindByName } from '../../../shared/masking/sensitive-name'
import { isOsReadRequest } from '../../../shared/opensearch/read-policy'
import { looksLikeSecret } from '../../../shared/redaction/redact-secrets'
import { remember, remembered } from '../../base/page-storage'

export const HISTORY_KEY = 'ketrel.os.history.v1'
export const SAVED_KEY = 'ketrel.os.saved.v1'
export const HISTORY_CAP = 200

// The tab strips of all connections have to fit beside the history.
const LONGEST_ENTRY = 10_000 // characters

export interface OsQueryEntry {
  readonly kind: 'query' | 'dsl' | 'sql' | 'console'
  readonly text: string // the query string, the search body, the SQL or the console's body
  readonly index?: string | undefined // of a search
  readonly method?: string | undefined // of a console request, as is the path
  readonly path?: string | undefined
}

export interface OsHistoryEntry extends OsQueryEntry {
  readonly id: string
  readonly at: number
  readonly ok: boolean
}

export interface OsSavedQuery extends OsQueryEntry {
  readonly id: string
  readonly name: string
  readonly savedAt: number
}

export function readLibrary<Entry extends OsQueryEntry>(key: string): readonly Entry[] {
  try {
    const stored: unknown = JSON.parse(remembered(key) ?? '[]')
    return Array.isArray(stored) ? (stored as unknown[]).filter(isEntry<Entry>) : []
  } catch {
    return []
  }
}

/** Reads the history, and removes the secrets that earlier versions kept in it. */
export function readOsHistory(): readonly OsHistoryEntry[] {
  const stored = readLibrary<OsHistoryEntry>(HISTORY_KEY)
  const history = stored.map(entryWithoutSecrets)
  if (history.some((entry, index) => entry !== stored[index])) writeLibrary(HISTORY_KEY, history)
  return history
}

export function writeLibrary(key: string, entries: readonly OsQueryEntry[]): void {
  remember(key, JSON.stringify(entries))
}

/** Adds a request at the top of the history. If it is there already, it moves to the top. */
export function withHistoryEntry(
  history: readonly OsHistoryEntry[],
  ran: OsHistoryEntry,
): readonly OsHistoryEntry[] {
  const entry = entryWithoutSecrets(ran)
  const { text, path = '', index = '' } = entry
  if (text.length + path.length + index.length > LONGEST_ENTRY) return history
  const key = keyOf(entry)
  return [entry, ...history.filter((older) => keyOf(older) !== key)].slice(0, HISTORY_CAP)
}

/**
 * Removes the text of a request that may hold a secret. Storage is not encrypted, and these requests set
 * passwords and the keys of other services.
 */
export function entryWithoutSecrets<Entry extends OsQueryEntry>(entry: Entry): Entry {
  const { kind, method = '', path = '', text } = entry
  const isSecret =
    /_security|_snapshot/i.test(decoded(path)) ||
    looksLikeSecret(text) ||
    (kind === 'console' && !isOsReadRequest(method, path, text) && setsSecret(text))
  return isSecret ? { ...entry, text: '' } : entry
}

/** Whether a request may set a secret. If in doubt, it does: the user can type again what was not kept. */
function setsSecret(body: string): boolean {
  if (SECRET_ADDRESS.test(body)) return true
  return [...body.matchAll(TEXT_FIELD)].some(([, name = '']) => {
    return /^(?:password|secret)$/.test(sensitiveKindByName(name) ?? '') || SECRET_NAME.test(name)
  })
}

const TEXT_FIELD = /"([^"\\]{1,200})"\s*:\s*"/g
const SECRET_NAME = /\wkey$|passw|secret|credential|auth/i
// Whoever knows the address of a webhook may post to it.
const SECRET_ADDRESS = /webhook|:\/\/hooks\.|[?&](?:sig|signature|token|key|code)=/i

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

function keyOf({ kind, text, index, method, path }: OsQueryEntry): string {
  return JSON.stringify([kind, text, index ?? null, method ?? null, path ?? null])
}

function isEntry<Entry extends OsQueryEntry>(stored: unknown): stored is Entry {
  if (!isRecord(stored)) return false
  return [stored.id, stored.kind, stored.text].every((field) => typeof field === 'string')
}
