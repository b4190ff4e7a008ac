// Where do a connection's tabs and its notebook lie between two starts? In the page's storage, which is there
// at once and still takes what is typed as the window closes, and as a copy with the application. The browser
// writes its storage minutes later, so that a crash costs it those. When the disk is full it reports no write
// that failed, and a start on a full disk throws away all that the page had stored.

import type { TabCopy } from '../../shared/recovery/tab-copy'
import { ipc } from '../base/ipc'
import { remember, remembered, store } from '../base/page-storage'

export interface StoredTexts {
  read(id: string): string | null
  /** What a restart brings back after a failed write. */
  lastOnDisk(id: string): string | null
  ids(): string[]
  /** Whether a restart will find this text. Null removes it. */
  write(id: string, text: string | null): Promise<boolean>
  /** Once, before a connection opens: what the page's storage lost comes back from the copies. */
  bringBackLost(): Promise<void>
}

interface Places {
  readonly texts: string // each begins the keys of the page's storage
  readonly times: string
  readonly copies: string // begins the ids under which the application keeps the copies
}

interface Copy {
  readonly text: string | null
  readonly isOnDisk: Promise<boolean>
}

const copyPrefixes = ['notebook:']

export function storedTexts({ texts, times, copies }: Places): StoredTexts {
  /** What the application was handed last. */
  const newestCopies = new Map<string, Copy>()
  const copiesOnDisk = new Map<string, string | null>()

  const isOurs = ({ connectionId }: TabCopy) =>
    copies === (copyPrefixes.find((prefix) => connectionId.startsWith(prefix)) ?? '')

  function ids(): string[] {
    try {
      const keys = Object.keys(localStorage).filter((key) => key.startsWith(texts))
      return keys.map((key) => key.slice(texts.length))
    } catch {
      return []
    }
  }

  /** Zero when the page's storage knows nothing of it. */
  function timeOf(id: string): number {
    return Number(remembered(times + id) ?? 0)
  }

  async function write(id: string, text: string | null): Promise<boolean> {
    const savedAt = Math.max(Date.now(), timeOf(id) + 1)
    try {
      store(texts + id, text)
      store(times + id, String(savedAt))
    } catch (error) {
      console.error('[ketrel] persist tabs failed', error)
      return false
    }
    const newest = newestCopies.get(id)
    if (newest && newest.text === text) return newest.isOnDisk
    const copy: Copy = { text, isOnDisk: keepCopy(copies + id, savedAt, text) }
    newestCopies.set(id, copy)
    const isOnDisk = await copy.isOnDisk
    if (isOnDisk) copiesOnDisk.set(id, text)
    else if (newestCopies.get(id) === copy) newestCopies.delete(id) // tried again
    return isOnDisk
  }

  return {
    read: (id) => remembered(texts + id),
    lastOnDisk: (id) => copiesOnDisk.get(id) ?? null,
    ids,
    write,

    async bringBackLost() {
      for (const { connectionId, savedAt, strip } of (await ipc.recovery.keptTabs()).filter(
        isOurs,
      )) {
        const id = connectionId.slice(copies.length)
        newestCopies.set(id, { text: strip, isOnDisk: Promise.resolve(true) })
        copiesOnDisk.set(id, strip)
        if (savedAt <= timeOf(id)) continue
        remember(texts + id, strip)
        remember(times + id, String(savedAt))
      }
      // The application may lack the last words of a window, and what was stored before it kept copies.
      for (const id of ids()) void write(id, remembered(texts + id))
    },
  }
}

async function keepCopy(connectionId: string, savedAt: number, strip: string | null) {
  try {
    return await ipc.recovery.keepTabs({ connectionId, savedAt, strip })
  } catch (error) {
    console.error('[ketrel] persist tabs failed', error)
    return false
  }
}
