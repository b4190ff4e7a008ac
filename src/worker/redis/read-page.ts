// How many elements of a collection are read at a time? They may have any size, so each batch is measured by
// what came before it, and a page ends early when it grows too large to send or to show.

import type { RedisCell } from '../../shared/redis/records'
import { cellCost } from './encode-cell'

const MAX_PAGE_COST = 4 * 1_048_576
const MAX_RECEIVED_BYTES = 64 * 1_048_576 // of large elements only the beginning is sent on
const BATCH_BYTES = MAX_PAGE_COST / 4
const FIRST_BATCH = 25
const SCAN_BATCH = 200
const LONGEST_SCAN_BATCH = 10_000 // holds up the server for a few milliseconds

export interface Element<Item> {
  readonly item: Item
  readonly cells: readonly RedisCell[]
  readonly bytes: number // as received
}

export interface Page<Item> {
  readonly items: Item[]
  readonly byteCapped?: true | undefined
}

interface RangeOptions<Item> {
  readonly count: number
  readonly averageBytes: number | null
  /** `offset` counts from the beginning of the page. */
  read(offset: number, size: number): Promise<{ elements: Element<Item>[]; isLast: boolean }>
}

/** Reads a page of ordered elements, never more than `count`. */
export async function readRangePage<Item>(options: RangeOptions<Item>): Promise<Page<Item>> {
  const { count } = options
  const page = new GrowingPage<Item>(options.averageBytes)
  let isLast = false
  for (let most = FIRST_BATCH; !isLast && !page.isFull && page.items.length < count; most = count) {
    const missing = count - page.items.length
    const batch = await options.read(page.items.length, Math.min(page.batchSize(most), missing))
    for (const element of batch.elements) if (!page.isFull) page.add(element)
    isLast = batch.isLast
  }
  return page.finish()
}

interface ScanOptions<Item> {
  readonly count: number
  readonly averageBytes: number | null
  readonly cursor: string
  readonly stop: AbortSignal | undefined
  read(cursor: string, size: number): Promise<{ elements: Element<Item>[]; cursor: string }>
}

/**
 * Reads a page with the server's cursor. A batch cannot be cut, so the page may hold more than `count`.
 * Where a pattern matches little, the batches grow, to save round trips. When stopped, it resolves to what
 * was found.
 */
export async function readScanPage<Item>(
  options: ScanOptions<Item>,
): Promise<Page<Item> & { nextCursor: string | null }> {
  const page = new GrowingPage<Item>(options.averageBytes)
  let { cursor } = options
  let most = SCAN_BATCH
  const isOver = () => page.items.length >= options.count || page.isFull || options.stop?.aborted
  do {
    const size = page.batchSize(most)
    const batch = await options.read(cursor, size)
    for (const element of batch.elements) page.add(element)
    cursor = batch.cursor
    const isRare = batch.elements.length < size / 4
    most = isRare ? Math.min(2 * most, LONGEST_SCAN_BATCH) : SCAN_BATCH
  } while (cursor !== '0' && !isOver())
  return { ...page.finish(), nextCursor: cursor === '0' ? null : cursor }
}

class GrowingPage<Item> {
  readonly items: Item[] = []
  #cost = 0
  #bytes = 0

  constructor(private readonly expectedBytes: number | null) {}

  get isFull(): boolean {
    return this.#cost > MAX_PAGE_COST || this.#bytes > MAX_RECEIVED_BYTES
  }

  add({ item, cells, bytes }: Element<Item>): void {
    this.items.push(item)
    for (const cell of cells) this.#cost += cellCost(cell)
    this.#bytes += bytes
  }

  batchSize(most: number): number {
    const average = this.items.length > 0 ? this.#bytes / this.items.length : this.expectedBytes
    return average ? Math.max(1, Math.min(most, Math.floor(BATCH_BYTES / average))) : most
  }

  finish(): Page<Item> {
    return { items: this.items, byteCapped: this.isFull || undefined }
  }
}
