// The form for a new key as text, and the change that it asks for.

import { isJson } from '../../../shared/json-text'
import type { RedisWriteOp } from '../../../shared/redis/write-op'

type CreateKey = Extract<RedisWriteOp, { kind: 'createKey' }>
export type NewKeyType = CreateKey['keyType']

export interface NewKeyForm {
  readonly key: string
  readonly keyType: NewKeyType
  readonly value: string
  readonly field: string // of a hash or a stream entry
  readonly score: string
  readonly expiry: string // in seconds; empty for none
}

/** Returns the change that creates the key; null while the form is not complete. */
export function newKeyOp(form: NewKeyForm): CreateKey | null {
  const { key, keyType, value, field, score } = form
  const needsField = keyType === 'hash' || keyType === 'stream'
  const ttlSeconds = parseExpiry(form.expiry)
  const isRefused =
    key === '' ||
    ttlSeconds === null ||
    (needsField && field === '') ||
    (keyType === 'zset' && !Number.isFinite(Number(score))) ||
    (keyType === 'json' && !isJson(value))
  if (isRefused) return null
  return {
    kind: 'createKey',
    key,
    keyType,
    value,
    ...(needsField && { field }),
    ...(keyType === 'zset' && { score: Number(score) }),
    ...(ttlSeconds !== undefined && { ttlSeconds }),
  }
}

/** Reads the seconds until a key expires: undefined for never, null for a text that is no whole number. */
export function parseExpiry(text: string): number | undefined | null {
  if (text.trim() === '') return undefined
  const seconds = /^\s*\+?\d+\s*$/.test(text) ? Number(text) : 0
  return seconds > 0 && Number.isSafeInteger(seconds) ? seconds : null
}
