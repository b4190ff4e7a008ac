// Pages of lists, sets, sorted sets and hashes. What has an order is read by position, the rest with the
// server's own cursor.

import type { RedisCell, RedisValues } from '../../shared/redis/records'
import { send, type Command, type Word } from './commands'
import { encodeCell } from './encode-cell'
import type { KeyToRead, ReadValue } from './key-to-read'
import { readRangePage, readScanPage, type Element } from './read-page'
import { asBytes, asList, asNumber, asText, pairsOf } from './replies'

/**
 * Elements are fetched by index, and the cursor is simply the index of the next one. `offset`
 * tells the page which index its first item has.
 */
export async function readList(reading: KeyToRead): Promise<ReadValue<RedisValues['list']>> {
  const { client, key } = reading
  const total = await count(reading, 'LLEN')
  const { items, ...page } = await readByPosition(reading, total, async (start, end) =>
    asList(await send(client, ['LRANGE', key, start, end])).map(singleElement),
  )
  return { ...page, value: { items, total, offset: startOf(reading) } }
}

/**
 * `total` counts the whole set, even when a pattern lets only some members through.
 */
export async function readSet(reading: KeyToRead): Promise<ReadValue<RedisValues['set']>> {
  const total = await count(reading, 'SCARD')
  const { items, ...page } = await scan(reading, total, 'SSCAN', (reply) =>
    asList(reply).map(singleElement),
  )
  return { ...page, value: { items, total } }
}

/**
 * Reads a sorted set by score. With a pattern it is read in no order, since only the server's cursor can
 * search.
 */
export async function readSortedSet(reading: KeyToRead): Promise<ReadValue<RedisValues['zset']>> {
  const { client, key, match, reverse } = reading
  const total = await count(reading, 'ZCARD')
  const elements = (reply: unknown) =>
    pairsOf(reply).map(([member, score]): Element<[RedisCell, string]> => {
      // The size counts the member alone, without its score.
      const { item, cells, bytes } = singleElement(member)
      return { item: [item, asText(score)], cells, bytes }
    })
  // Matters only without a pattern, as ZSCAN knows no direction.
  const command = reverse ? 'ZREVRANGE' : 'ZRANGE'
  const { items, ...page } = match
    ? await scan(reading, total, 'ZSCAN', elements)
    : await readByPosition(reading, total, async (start, end) =>
        elements(await send(client, [command, key, start, end, 'WITHSCORES'])),
      )
  return { ...page, value: { items, total } }
}

export async function readHash(reading: KeyToRead): Promise<ReadValue<RedisValues['hash']>> {
  const total = await count(reading, 'HLEN')
  const { items, ...page } = await scan(reading, total, 'HSCAN', (reply) =>
    pairsOf(reply).map(([field, value]): Element<[RedisCell, RedisCell]> => {
      // Both may be shortened for the screen, while the size below is that of the full field and
      // value.
      const cells: [RedisCell, RedisCell] = [encodeCell(field), encodeCell(value)]
      return { item: cells, cells, bytes: asBytes(field).length + asBytes(value).length }
    }),
  )
  return { ...page, value: { items, total } }
}

async function count({ client, key }: KeyToRead, command: string): Promise<number> {
  return asNumber(await send(client, [command, key])) ?? 0
}

/**
 * Reads one page from the position in the cursor. `read` takes both ends inclusively, as LRANGE
 * and ZRANGE do.
 */
async function readByPosition<Item>(
  reading: KeyToRead,
  total: number,
  read: (start: number, end: number) => Promise<Element<Item>[]>,
) {
  const start = startOf(reading)
  const page = await readRangePage<Item>({
    count: reading.count,
    averageBytes: averageBytes(reading, total),
    async read(offset, size) {
      // `offset` counts from the start of this page. With a start of 200, an offset of 0 and a
      // size of 100, the range is 200 to 299.
      const first = start + offset
      const elements = await read(first, first + size - 1)
      return { elements, isLast: elements.length < size }
    },
  })
  // Goes by the items returned and not by the count asked for, so a page cut short skips nothing:
  // 60 items from 200 on give the cursor `260`, or null if the total is 260.
  const next = start + page.items.length
  return { ...page, nextCursor: next < total ? String(next) : null }
}

function scan<Item>(
  reading: KeyToRead,
  total: number,
  command: string,
  elementsOf: (reply: unknown) => Element<Item>[],
) {
  // A scan begins at cursor `0`, and the server answers `0` again when it is through.
  const { client, key, match, cursor = '0', stop } = reading
  const pattern: Word[] = match ? ['MATCH', match] : []
  return readScanPage<Item>({
    count: reading.count,
    averageBytes: averageBytes(reading, total),
    cursor,
    stop,
    async read(from, size) {
      // COUNT is only a hint to the server, which may return more elements, fewer or none before
      // the scan is over.
      const words: Command = [command, key, from, ...pattern, 'COUNT', size]
      const [next, reply] = asList(await send(client, words))
      // The cursor stays a text, since it can be larger than a JavaScript number holds exactly.
      return { cursor: asText(next), elements: elementsOf(reply) }
    },
  })
}

/**
 * A missing, unreadable or negative cursor means the beginning.
 */
function startOf({ cursor = '' }: KeyToRead): number {
  return Math.max(0, Number.parseInt(cursor, 10) || 0)
}

/**
 * An estimate from the memory of the whole key: 10,000 bytes for 200 elements make 50 each. Null
 * when the memory is unknown or the key is empty, which also avoids dividing by zero.
 */
function averageBytes({ memoryBytes }: KeyToRead, total: number): number | null {
  return memoryBytes && total ? memoryBytes / total : null
}

/**
 * `bytes` is the full length of the element, even if its cell holds only the beginning.
 */
function singleElement(reply: unknown): Element<RedisCell> {
  const item = encodeCell(reply)
  return { item, cells: [item], bytes: asBytes(reply).length }
}
