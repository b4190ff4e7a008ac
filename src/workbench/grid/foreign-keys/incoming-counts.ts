// How many rows of other tables refer to this one?

import { useEffect, useState } from 'react'
import { dialectFor } from '../../../shared/engines/sql-dialect'
import type { Row } from '../../../shared/results/query-result'
import { useSession } from '../../store/use-session'
import { buildIncomingCountSql, INCOMING_COUNT_CAP } from './foreign-key-sql'
import { askerOf, specialColumnsNow, keyLookup, recentAnswers } from './key-reads'
import { requestsKey, type IncomingRequest } from './key-lookup'

export interface IncomingCount {
  readonly count: number
  readonly capped: boolean // there are more
}

/** The counts by the key of their group: null where rows could not be counted, absent until they are. */
export type IncomingCounts = ReadonlyMap<string, IncomingCount | null>

const PAUSE_MS = 200 // longer than the time between two steps of a key that is held down
const recentCounts = recentAnswers<IncomingCount | null>()
const noCounts: IncomingCounts = new Map()

export function useIncomingCounts(requests: readonly IncomingRequest[]): IncomingCounts {
  const asker = useSession(askerOf)
  const key = requests.length > 0 ? `${asker}\n${requestsKey(requests)}` : ''
  const [loaded, setLoaded] = useState({ key: '', counts: noCounts })
  useEffect(() => {
    if (key === '') return
    let isWanted = true
    void countWhenWanted(requests, () => isWanted).then((counts) => {
      if (!isWanted || !counts) return
      setLoaded({ key, counts: new Map(requests.map(({ group }, at) => [group.key, counts[at]!])) })
    })
    return () => {
      isWanted = false
    }
    // The requests are new objects at every render; `key` changes when they ask for other rows.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [key])
  return loaded.key === key ? loaded.counts : noCounts
}

let latestCount: Promise<unknown> = Promise.resolve()

/**
 * Counts after a pause, and only if the counts are still wanted. Whoever moves through the rows with the arrow
 * keys needs only those of the last row, and the others would hold up the page's other reads.
 */
async function countWhenWanted(
  requests: readonly IncomingRequest[],
  isWanted: () => boolean,
): Promise<(IncomingCount | null)[] | undefined> {
  const recent = recentCounts()
  if (requests.some((request) => recent.get(requestsKey([request])) === undefined)) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    if (!isWanted()) return undefined
    await latestCount
    if (!isWanted()) return undefined
  }
  const counts = fetchIncomingCounts(requests)
  latestCount = counts
  return counts
}

/** Returns a count for each request, in the same order. Never fails. */
export async function fetchIncomingCounts(
  requests: readonly IncomingRequest[],
): Promise<(IncomingCount | null)[]> {
  const recent = recentCounts()
  const keyOf = (request: IncomingRequest) => requestsKey([request])
  const open = requests.filter((request) => recent.get(keyOf(request)) === undefined)
  const counts = open.length > 0 ? await countAll(open) : []
  const fresh = new Map(open.map((request, at) => [keyOf(request), counts[at] ?? null]))
  for (const [key, count] of fresh) recent.set(key, count)
  return requests.map((request) => fresh.get(keyOf(request)) ?? recent.get(keyOf(request)) ?? null)
}

/** Counts all requests in one query. If it fails, each gets its own, since a single table may be forbidden. */
async function countAll(requests: readonly IncomingRequest[]): Promise<(IncomingCount | null)[]> {
  const read = async (asked: readonly IncomingRequest[]) => {
    const dialect = dialectFor(useSession.getState().activeConfig?.engine)
    const { rows } = await keyLookup(buildIncomingCountSql(asked, dialect, specialColumnsNow))
    return parseIncomingCounts(rows[0], asked.length)
  }
  try {
    return await read(requests)
  } catch {
    if (requests.length === 1) return [null]
    const single = async (request: IncomingRequest) => {
      const [count = null] = await read([request]).catch(() => [])
      return count
    }
    return Promise.all(requests.map(single))
  }
}

function parseIncomingCounts(row: Row = [], length: number): (IncomingCount | null)[] {
  return Array.from({ length }, (_, at) => {
    const count = Number.parseInt(String(row[at]), 10)
    if (!Number.isFinite(count)) return null
    return { count: Math.min(count, INCOMING_COUNT_CAP), capped: count > INCOMING_COUNT_CAP }
  })
}

/** Returns a count as text, "n/a" if the rows could not be counted. */
export function incomingCountText(counts: IncomingCounts, groupKey: string): string {
  const count = counts.get(groupKey)
  return count === null ? 'n/a' : formatIncomingCount(count)
}

export function formatIncomingCount(count: IncomingCount | null | undefined): string {
  if (!count) return '…'
  const rows = count.count === 1 && !count.capped ? 'row' : 'rows'
  return `${count.count.toLocaleString('en-US')}${count.capped ? '+' : ''} ${rows}`
}
