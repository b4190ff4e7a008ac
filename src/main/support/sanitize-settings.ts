// The settings as a support bundle shows them: how Ketrel is set up, but nothing that the user wrote and no
// secret. What is not known to be harmless is told by its size.

import { isRecord } from '../../shared/is-record'
import { redactSecrets } from '../../shared/redaction/redact-secrets'
import { looksLikeSql } from './scrub-log-lines'

const MAX_STRING = 300
const MAX_LIST = 50
const MAX_MAP = 200

const USER_CONTENT =
  /snippet|saved[_-]?quer|query[_-]?history|bootstrap|notebook|recent[_-]?files|snapshot|prompt|chat|conversation|messages|comparison|^history|^sql|tabs$|sql$/i
const SECRET =
  /api[_-]?key|secret|token|password|passphrase|private[_-]?key|credential|authorization/i

export function sanitizeSettings(settings: Readonly<Record<string, unknown>>) {
  const safe: Record<string, unknown> = {}
  for (const [key, value] of Object.entries(settings)) {
    const shown = safeSetting(key, value)
    if (shown !== undefined) safe[key] = shown
  }
  return safe
}

function safeSetting(key: string, value: unknown): unknown {
  if (key === 'connectionSsh' && isRecord(value)) {
    return Object.fromEntries(
      Object.entries(value).map(([id, entry]) => [
        id,
        isRecord(entry) ? sshSummary(entry) : '[omitted]',
      ]),
    )
  }
  if (key === 'sshKnownHosts') return `[${summarize(value)}]`
  if (USER_CONTENT.test(key)) return `[left out: ${summarize(value)}]`
  if (SECRET.test(key)) return maskSecretValue(value)
  return safeValue(value)
}

function safeValue(value: unknown, depth = 0): unknown {
  if (isPrimitive(value)) return typeof value === 'string' ? safeString(value) : value
  if (typeof value !== 'object') return undefined
  const members = Object.values(value!)
  const most = Array.isArray(value) ? MAX_LIST : MAX_MAP
  if (depth > 0 || members.length > most || !members.every(isPrimitive)) {
    return `[${summarize(value)}]`
  }
  if (Array.isArray(value)) return value.map((member) => safeValue(member, depth + 1))
  return Object.fromEntries(
    Object.entries(value!).map(([key, member]) => [
      key,
      SECRET.test(key) ? maskSecretValue(member) : safeValue(member, depth + 1),
    ]),
  )
}

function safeString(text: string): string {
  const redacted = redactSecrets(text)
  if (looksLikeSql(redacted)) return '[text left out: it looks like SQL]'
  if (redacted.length > MAX_STRING || redacted.includes('\n')) {
    return `[text, ${redacted.length} characters]`
  }
  return redacted
}

/** Shows how the tunnel logs in, but neither its password nor its key. */
function sshSummary(entry: Record<string, unknown>) {
  const { host, port, user, useAgent, privateKey, privateKeyPath, hasPrivateKey } = entry
  const hasKey = Boolean(privateKey) || Boolean(privateKeyPath) || hasPrivateKey === true
  return {
    ...(typeof host === 'string' && { host: redactSecrets(host) }),
    ...(typeof port === 'number' && { port }),
    ...(typeof user === 'string' && { user: redactSecrets(user) }),
    auth: useAgent === true ? 'agent' : hasKey ? 'key' : 'password',
    keyFile: Boolean(privateKeyPath),
  }
}

function maskSecretValue(value: unknown): unknown {
  if (typeof value === 'boolean') return value
  if (typeof value !== 'string') return '[left out]'
  return value === '' ? '[empty]' : '[set]'
}

function summarize(value: unknown): string {
  if (typeof value !== 'object' || value === null) return typeof value
  return `${Object.keys(value).length} entries`
}

function isPrimitive(value: unknown): boolean {
  return value === null || ['string', 'number', 'boolean'].includes(typeof value)
}
