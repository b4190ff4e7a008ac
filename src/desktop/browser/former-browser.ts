// Waits until the browser of an earlier run has ended, and removes its lock. A browser that finds its
// profile in use hands its window to the other one and ends. After Ketrel was killed, the old browser needs
// a moment to end, and a lock from before the machine was renamed would stay for ever.
import { readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

const WAIT_MS = 5000
const LOOK_EVERY_MS = 25

/** Only for the holder of the instance lock: nobody else uses this profile. */
export async function formerBrowserGone(profileFolder: string): Promise<void> {
  const lock = join(profileFolder, 'SingletonLock')
  const giveUpAt = Date.now() + WAIT_MS
  while (isAlive(ownerOf(lock))) {
    if (Date.now() > giveUpAt) break // by now the process id must belong to another program
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS))
  }
  rmSync(lock, { force: true })
}

/** The lock is a link to "machine-process". Windows has none, and needs none: its lock dies too. */
function ownerOf(lock: string): number | undefined {
  try {
    const [, machine, processId] = /^(.*)-(\d+)$/.exec(readlinkSync(lock)) ?? []
    return machine === hostname() ? Number(processId) : undefined
  } catch {
    return undefined
  }
}

function isAlive(processId: number | undefined): boolean {
  if (processId === undefined) return false
  try {
    process.kill(processId, 0)
    return true
  } catch {
    return false
  }
}
