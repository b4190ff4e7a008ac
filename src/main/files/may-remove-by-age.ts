// May anything be removed because it is old? Only by a clock that can be trusted. One that was set a year ahead,
// for a single start, would otherwise empty the audit log and throw away unsaved work.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import { writeFileAtomic } from './write-file-atomic'

const DAY_MS = 24 * 60 * 60 * 1_000
const JUMP_MS = 31 * DAY_MS // also a long holiday looks like that, and costs nothing
const NOTICED_WITHIN_MS = 7 * DAY_MS
const NOTE_EVERY_MS = 60 * 60 * 1_000

const Clock = z.object({ seenAt: z.number(), trustedFrom: z.number() })

/** False for a week after the clock has jumped by more than a month since it was last read. */
export function mayRemoveByAge(dataFolder: string, now: number): boolean {
  const file = join(dataFolder, 'clock.json')
  const last = readClock(file)
  const passed = last ? Math.abs(now - last.seenAt) : Infinity
  const hasJumped = last !== undefined && passed > JUMP_MS
  const trustedFrom = hasJumped ? now + NOTICED_WITHIN_MS : (last?.trustedFrom ?? 0)
  if (passed > NOTE_EVERY_MS) {
    try {
      writeFileAtomic(file, JSON.stringify({ seenAt: now, trustedFrom }))
    } catch {
      return false // nothing is removed by a clock that cannot be watched
    }
  }
  return now >= trustedFrom
}

function readClock(file: string): z.infer<typeof Clock> | undefined {
  try {
    return Clock.parse(JSON.parse(readFileSync(file, 'utf8')))
  } catch {
    return undefined // the first start
  }
}
