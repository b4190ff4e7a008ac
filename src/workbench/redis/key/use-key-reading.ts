// Reads what a key holds, page by page. A new reading begins with the first page, and drops the answers of the last.

import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import type { RedisKeyValue } from '../../../shared/redis/records'
import { watchHand } from '../../base/hand-rests'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'
import { pageItems } from './key-model'

export const PAGE = 500

export interface KeyQuery {
  readonly match: string // of hash fields and members; empty for all
  readonly reverse: boolean // the newest entries, or the highest scores, first
}

interface Reading {
  readonly data: RedisKeyValue | null // the first page, with all that is known of the key
  readonly items: readonly unknown[] // of all pages
  readonly nextCursor: string | null
  readonly loadedAt: number
  readonly isLoading: boolean
  readonly error: string | null
}

const nothingRead: Reading = {
  data: null,
  items: [],
  nextCursor: null,
  loadedAt: 0,
  isLoading: true,
  error: null,
}

export interface KeyReading extends Reading {
  load(): Promise<void>
  loadMore(): Promise<void>
  dismissError(): void
}

export function useKeyReading(keyName: string, db: number, query: KeyQuery): KeyReading {
  const [reading, setReading] = useState(nothingRead)
  const newest = useRef(0)
  const { match, reverse } = query
  const options = { db, count: PAGE, ...(match && { match }), ...(reverse && { reverse }) }
  const patch = (change: Partial<Reading>) => setReading((before) => ({ ...before, ...change }))

  async function load(): Promise<void> {
    const load = ++newest.current
    const handRests = watchHand()
    patch({ isLoading: true, error: null })
    try {
      const data = await ipc.redis.getKey(keyName, options)
      if (load !== newest.current) return
      const { type = 'none' } = reading.data ?? {}
      if (data.type === 'none' && type !== 'none' && handRests()) {
        useSession.getState().redisKeysRemoved([keyName], db) // which closes this tab as well
      }
      const { nextCursor = null } = data
      const loadedAt = Date.now()
      patch({ data, items: pageItems(data), nextCursor, loadedAt, isLoading: false })
    } catch (failure) {
      if (load === newest.current) patch({ error: errorText(failure), isLoading: false })
    }
  }

  async function loadMore(): Promise<void> {
    const { nextCursor: cursor, data, items, isLoading } = reading
    if (cursor === null || !data || isLoading) return
    const load = newest.current
    patch({ isLoading: true })
    try {
      const page = await ipc.redis.getKey(keyName, { ...options, cursor })
      if (load !== newest.current) return
      const { nextCursor = null } = page
      patch({ items: [...items, ...pageItems(page)], nextCursor, isLoading: false })
    } catch (failure) {
      if (load === newest.current) patch({ error: errorText(failure), isLoading: false })
    }
  }

  // The canvas runs its effects again when it comes back from behind another page. What was read is still there.
  const loadedQuery = useRef<string>(undefined)
  const loadOnce = useEffectEvent((wanted: string) => {
    if (wanted === loadedQuery.current) return
    loadedQuery.current = wanted
    void load()
  })
  useEffect(() => loadOnce(JSON.stringify([match, reverse])), [match, reverse])

  // A key that was opened while the connection was lost is read once it is back.
  const connectionGen = useSession((session) => session.connectionGen)
  const loadMissing = useEffectEvent(() => {
    if (!reading.data && !reading.isLoading) void load()
  })
  useEffect(() => loadMissing(), [connectionGen])

  return { ...reading, load, loadMore, dismissError: () => patch({ error: null }) }
}
