// Where are a connection's tabs and its notebook kept between two starts? In the page's storage, which can be
// read at once and still takes what is typed as the window closes, and in a copy that the application keeps.
// The browser writes its storage minutes later, so a crash would lose the latest changes. On a full disk it
// reports no failure, and a start on a full disk empties the page's storage.

import type { TabCopy } from '../../../shared/recovery/tab-copy'
import { ipc } from '../../base/ipc'
import { remember, remembered, store } from '../../base/page-storage'

export interface StoredTexts {
  read(id: string): string | null
  /** The text that a restart would bring back after a failed write. */
  lastOnDisk(id: string): string | null
  ids(): string[]
  /** Stores a text, or removes it when null. Resolves to whether a restart will find it so. */
  write(id: string, text: string | null): Promise<boolean>
  /** Restores what the page's storage lost from the copies. To be called once, before a connection opens. */
  bringBackLost(): Promise<void>
}

interface Places {
  readonly texts: string // prefix of the keys in the page's storage, as is `times`
  readonly times: string
  readonly copies: string // prefix of the ids under which the application keeps the copies
}

interface Copy {
  readonly text: string | null
  readonly isOnDisk: Promise<boolean>
}

const copyPrefixes = ['notebook:']

export function storedTexts({ texts, times, copies }: Places): StoredTexts {
  /** The texts that were last sent to the application, by id. */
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

  /** When the text was last stored; zero when the page's storage knows nothing of it. */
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
    else if (newestCopies.get(id) === copy) newestCopies.delete(id) // so that the next write tries again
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
      // Sends all texts, since the application may lack the last changes of a window, and those of
      // versions that kept no copies.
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
