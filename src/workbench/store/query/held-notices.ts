// Collects what the server remarks while a statement runs. A loop may raise thousands of notices, and the tab is
// drawn anew whenever it changes, so they reach it a few times a second.

import type { PgNotice } from '../../../shared/results/query-result'

const PAUSE_MS = 200

let held: PgNotice[] = []
let timer: ReturnType<typeof setTimeout> | undefined

/** Calls `show` soon, once for all notices that arrive until then. */
export function holdNotice(notice: PgNotice, show: () => void): void {
  held.push(notice)
  timer ??= setTimeout(show, PAUSE_MS)
}

/** Those that no tab has yet. */
export function takeHeldNotices(): readonly PgNotice[] {
  const notices = held
  clearTimeout(timer)
  timer = undefined
  held = []
  return notices
}
