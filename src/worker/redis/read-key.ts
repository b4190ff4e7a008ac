// Reads a key for the key view: what it is, and one page of what it holds.

import { byteSize } from '../../shared/byte-size'
import { errorText } from '../../shared/errors/error-text'
import type {
  RedisGetKeyOpts,
  RedisKeyValue,
  RedisTooLargeValue,
  RedisValues,
  RedisValueType,
} from '../../shared/redis/records'
import {
  isLost,
  keyWord,
  readAll,
  send,
  type Command,
  type RedisClient,
  type Word,
} from './commands'
import { encodeCell } from './encode-cell'
import type { KeyToRead, ReadValue } from './key-to-read'
import { readHash, readList, readSet, readSortedSet } from './read-collection'
import { readStream } from './read-stream'
import { asNumber, asText, asTextOrNull } from './replies'
import { remainingMs, valueType } from './value-type'

const PAGE_ELEMENTS = 500
export const MAX_STRING_BYTES = 1_048_576
const PREVIEW_BYTES = 65_536

type Readers = {
  [Type in RedisValueType]: (key: KeyToRead) => Promise<ReadValue<RedisValues[Type]>>
}

const readers: Readers = {
  string: readString,
  list: readList,
  set: readSet,
  zset: readSortedSet,
  hash: readHash,
  stream: (key) => orItsError(readStream(key)),
  json: (key) => orItsError(readJson(key)),
  none: async () => ({ value: null }),
  unknown: async () => ({ value: null }),
}

export async function readKey(
  client: RedisClient,
  wireKey: string,
  { db, cursor, count = PAGE_ELEMENTS, match, reverse = false }: RedisGetKeyOpts = {},
  stop?: AbortSignal,
): Promise<RedisKeyValue> {
  const key = keyWord(wireKey)
  const replies = await Promise.all([send(client, ['TYPE', key]), send(client, ['PTTL', key])])
  const typeName = asText(replies[0])
  const type = valueType(typeName)
  const isFirstPage = cursor === undefined
  const details = type === 'none' ? undefined : await readDetails(client, key, isFirstPage)
  const memoryBytes = details?.memoryBytes ?? null
  const read = await readers[type]({
    client,
    key,
    cursor,
    count,
    match,
    reverse,
    memoryBytes,
    stop,
  })
  return {
    key: wireKey,
    type,
    ttlMs: remainingMs(asNumber(replies[1])),
    ...(isFirstPage && details),
    ...(type === 'unknown' && { typeName }),
    nextCursor: null,
    ...read,
    db,
  }
}

/** What the server says about a key beside its value. Users without the right to ask see less. */
async function readDetails(client: RedisClient, key: Word, isFirstPage: boolean) {
  const ofFirstPage: Command[] = [
    ['OBJECT', 'ENCODING', key],
    ['OBJECT', 'IDLETIME', key],
    ['OBJECT', 'FREQ', key],
  ]
  // Later pages need the memory too, to know how many elements may come at once.
  const questions: Command[] = [['MEMORY', 'USAGE', key], ...(isFirstPage ? ofFirstPage : [])]
  const [memory, encoding, idle, freq] = (await readAll(client, questions)).map(
    ([, reply]) => reply,
  )
  return {
    memoryBytes: asNumber(memory),
    encoding: asTextOrNull(encoding) ?? undefined,
    idleSeconds: asNumber(idle),
    freq: asNumber(freq),
  }
}

async function readString({ client, key }: KeyToRead): Promise<ReadValue<RedisValues['string']>> {
  const length = asNumber(await send(client, ['STRLEN', key]).catch(() => null))
  if (length === null || length <= MAX_STRING_BYTES) {
    return { value: encodeCell(await send(client, ['GET', key]), MAX_STRING_BYTES) }
  }
  const head = await send(client, ['GETRANGE', key, 0, PREVIEW_BYTES - 1]).catch(() => null)
  return { value: { ...tooLarge(length), preview: encodeCell(head, PREVIEW_BYTES, length) } }
}

/** The text as it is stored: a parser would change the digits of long numbers. */
async function readJson({
  client,
  key,
  memoryBytes,
}: KeyToRead): Promise<ReadValue<RedisValues['json']>> {
  if (memoryBytes !== null && memoryBytes > MAX_STRING_BYTES)
    return { value: tooLarge(memoryBytes) }
  return { value: asTextOrNull(await send(client, ['JSON.GET', key])) }
}

/**
 * Returns the error in place of a value that cannot be read, so that the rest about the key is still shown.
 */
async function orItsError<Value>(
  reading: Promise<ReadValue<Value>>,
): Promise<ReadValue<Value | { error: string }>> {
  try {
    return await reading
  } catch (error) {
    if (isLost(error)) throw error
    return { value: { error: errorText(error) } }
  }
}

function tooLarge(sizeBytes: number): RedisTooLargeValue {
  const limit = binarySize(MAX_STRING_BYTES)
  const error = `value too large (${binarySize(sizeBytes)}); not fetched (limit ${limit})`
  return { truncated: true, sizeBytes, error }
}

function binarySize(bytes: number): string {
  const decimals = (_: number, unit: string) => (unit === 'GiB' ? 2 : 1)
  return byteSize(bytes, { units: ['KiB', 'MiB', 'GiB'], decimals })
}
