// Puts a finished file in the place of another, in the file process: it may wait there for whoever has one open.

import { renameSync } from 'node:fs'
import {
  heldOpenError,
  isHeldOpen,
  RELEASED_WITHIN_MS,
  TRY_EVERY_MS,
} from '../../shared/errors/held-open'

const clock = new Int32Array(new SharedArrayBuffer(4))

export function renameOver(from: string, to: string): void {
  const giveUpAt = performance.now() + RELEASED_WITHIN_MS
  for (;;) {
    try {
      return renameSync(from, to)
    } catch (error) {
      if (!isHeldOpen(error, process.platform)) throw error
      if (performance.now() > giveUpAt) throw heldOpenError(error)
    }
    Atomics.wait(clock, 0, 0, TRY_EVERY_MS)
  }
}
