// Pages of a stream, and the groups of consumers that read it.

import type { RedisCell, RedisStreamGroup, RedisStreamPage } from '../../shared/redis/records'
import { displayRedisKey, encodeKey } from '../../shared/redis/wire-key'
import { send } from './commands'
import { encodeCell } from './encode-cell'
import type { KeyToRead, ReadValue } from './key-to-read'
import { readRangePage, type Element } from './read-page'
import { asBytes, asList, asNumber, asText, pairsOf } from './replies'

type Entry = RedisStreamPage['items'][number]

/**
 * Ranges are asked for by id, not by offset. `ids` therefore keeps the id of each entry received,
 * even of those that no longer fit on the page.
 */
export async function readStream(reading: KeyToRead): Promise<ReadValue<RedisStreamPage>> {
  const { client, key, cursor, count, reverse, memoryBytes } = reading
  const total = asNumber(await send(client, ['XLEN', key])) ?? 0
  const ids: string[] = []
  let isAtEnd = false
  // An entry received but not shown is itself the next start. Otherwise the start is worked out
  // from the last id, so `index` must then be at least 1.
  const positionAfter = (index: number) => ids[index] ?? neighbourId(ids[index - 1]!, reverse)
  const page = await readRangePage<Entry>({
    count,
    averageBytes: memoryBytes && total ? memoryBytes / total : null,
    async read(offset, size) {
      const from = offset === 0 ? cursor : positionAfter(offset)
      const range = reverse ? ['XREVRANGE', from ?? '+', '-'] : ['XRANGE', from ?? '-', '+']
      const [command, start, end] = range as [string, string, string]
      // With a count of 500 and small entries, 25 come first, then 476 are asked for at offset 25.
      // The 501st is cut from the page, but its id becomes the next cursor.
      const wanted = offset + size === count ? size + 1 : size // to know whether another page follows
      const entries = asList(await send(client, [command, key, start, end, 'COUNT', wanted]))
      const elements = entries.map(entryElement)
      ids.push(...elements.map(({ item }) => item.id))
      isAtEnd = elements.length < wanted
      return { elements: elements.slice(0, size), isLast: isAtEnd }
    },
  })
  const shown = page.items.length
  // A page that grew too large leaves entries unshown, so reaching the end of the stream is not
  // enough to stop paging.
  const isComplete = isAtEnd && shown === ids.length
  const groups = cursor === undefined ? await readGroups(reading) : undefined
  return {
    value: { items: page.items, total, ...(groups && { groups }) },
    nextCursor: isComplete ? null : positionAfter(shown),
    byteCapped: page.byteCapped,
  }
}

/** The first id after this one, or before it. */
function neighbourId(id: string, reverse: boolean): string {
  // Both halves can exceed what a number holds exactly, hence BigInt. After 5-1 comes 5-2; before
  // it comes 5-0, and before that `4`.
  const [time = 0n, number = 0n] = id.split('-').map(BigInt)
  if (!reverse) return `${time}-${number + 1n}`
  return number > 0n ? `${time}-${number - 1n}` : String(time - 1n) // and the highest number of that time
}

/**
 * Names count towards the size as values do, since both are received and shown.
 */
function entryElement(reply: unknown): Element<Entry> {
  const [id, flatFields] = asList(reply)
  const pairs = pairsOf(flatFields)
  const fields = pairs.map(([name, value]): [string, RedisCell] => [
    displayRedisKey(encodeKey(asBytes(name))),
    encodeCell(value),
  ])
  return {
    item: { id: asText(id), fields },
    cells: fields.flat(),
    bytes: pairs.flat().reduce<number>((sum, part) => sum + asBytes(part).length, 0),
  }
}

/** Undefined for users who may not see them. */
async function readGroups({ client, key }: KeyToRead): Promise<RedisStreamGroup[] | undefined> {
  try {
    return asList(await send(client, ['XINFO', 'GROUPS', key])).map((reply) => {
      const fields = new Map(pairsOf(reply).map(([name, value]) => [asText(name), value]))
      // A missing lag gets no 0, which would read as a group that has caught up.
      return {
        name: asText(fields.get('name')),
        consumers: asNumber(fields.get('consumers')) ?? 0,
        pending: asNumber(fields.get('pending')) ?? 0,
        lastDeliveredId: asText(fields.get('last-delivered-id')),
        lag: asNumber(fields.get('lag')),
      }
    })
  } catch {
    return undefined
  }
}
