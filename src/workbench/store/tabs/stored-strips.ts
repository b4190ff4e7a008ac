// Where do a connection's tabs lie between two starts? In the page's storage, which is there at once and
// still takes what is typed as the window closes, and as a copy with the application. The copy is for the
// day when the disk is full: the browser then reports no write that failed, and a start on a full disk
// throws away all that the page had stored.

import { ipc } from '../../base/ipc'
import { remember, remembered, store } from '../../base/page-storage'

export const STORAGE_PREFIX = 'ketrel.tabs.v1.'
const TIME_PREFIX = 'ketrel.tabs.savedAt.'

interface Copy {
  readonly strip: string | null
  readonly isOnDisk: Promise<boolean>
}

/** By connection, what the application was handed last. */
const newestCopies = new Map<string, Copy>()
const copiesOnDisk = new Map<string, string | null>()

export function readStrip(connectionId: string): string | null {
  return remembered(STORAGE_PREFIX + connectionId)
}

/** What a restart brings back after a failed write. */
export function lastStripOnDisk(connectionId: string): string | null {
  return copiesOnDisk.get(connectionId) ?? null
}

export function storedConnectionIds(): string[] {
  try {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(STORAGE_PREFIX))
    return keys.map((key) => key.slice(STORAGE_PREFIX.length))
  } catch {
    return []
  }
}

/** Whether a restart will find this strip. Null removes it. */
export async function writeStrip(connectionId: string, strip: string | null): Promise<boolean> {
  const savedAt = Math.max(Date.now(), timeOf(connectionId) + 1)
  try {
    store(STORAGE_PREFIX + connectionId, strip)
    store(TIME_PREFIX + connectionId, String(savedAt))
  } catch (error) {
    console.error('[ketrel] persist tabs failed', error)
    return false
  }
  const newest = newestCopies.get(connectionId)
  if (newest && newest.strip === strip) return newest.isOnDisk
  const copy: Copy = { strip, isOnDisk: keepCopy(connectionId, savedAt, strip) }
  newestCopies.set(connectionId, copy)
  const isOnDisk = await copy.isOnDisk
  if (isOnDisk) copiesOnDisk.set(connectionId, strip)
  else if (newestCopies.get(connectionId) === copy) newestCopies.delete(connectionId) // tried again
  return isOnDisk
}

/** Once, before a connection opens: what the page's storage lost comes back from the copies. */
export async function bringBackLostStrips(): Promise<void> {
  for (const { connectionId, savedAt, strip } of await ipc.recovery.keptTabs()) {
    newestCopies.set(connectionId, { strip, isOnDisk: Promise.resolve(true) })
    copiesOnDisk.set(connectionId, strip)
    if (savedAt <= timeOf(connectionId)) continue
    remember(STORAGE_PREFIX + connectionId, strip)
    remember(TIME_PREFIX + connectionId, String(savedAt))
  }
  // The application may lack the last words of a window, and what was stored before it kept copies.
  for (const connectionId of storedConnectionIds()) {
    void writeStrip(connectionId, readStrip(connectionId))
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

/** Zero when the page's storage knows nothing of this connection. */
function timeOf(connectionId: string): number {
  return Number(remembered(TIME_PREFIX + connectionId) ?? 0)
}
