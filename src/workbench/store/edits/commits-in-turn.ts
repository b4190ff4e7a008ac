// The commits that were asked for and have not ended. One runs at a time, and the others wait for it, at most one for each
// tab. Each saves what was staged when it was last asked for: what the user types while it waits is staged for the next.

import { answeredSoFar } from '../query/primary-requests'
import type { SessionGet, SessionSet } from '../session/session'
import { editsOf } from './edits-by-tab'
import type { PendingEdit } from '../session/pending-edit'
import { copiesFilled } from './unfilled-copies'

type Edits = readonly PendingEdit[]
type Commit = (edits: Edits) => Promise<void>

export interface AskedCommit {
  readonly tabId: string
  readonly staged: Edits // the tab's edits when it was last asked for
  /** Those of them that are not saved yet. */
  readonly left: Edits
  readonly ended: Promise<void>
}

interface WaitingCommit extends AskedCommit {
  staged: Edits
  left: Edits
  commit: Commit
  ended: Promise<void>
  readonly isAmong: () => boolean
  readonly leave: () => void
}

let asked: readonly WaitingCommit[] = []

/** Calls `commit` with the edits that are still staged when its turn comes, unless none are. */
export function commitInTurn(
  { set, get }: { readonly set: SessionSet; readonly get: SessionGet },
  tabId: string,
  commit: Commit,
): Promise<void> {
  const staged = editsOf(get().pendingEditsByTab, tabId)
  const waiting = waitingCommit(tabId)
  if (waiting) {
    Object.assign(waiting, { staged, left: staged, commit })
    return waiting.ended
  }
  const change = (now: typeof asked) => {
    asked = now
    set({ committingTabs: asked.map((other) => other.tabId) })
  }
  const ahead = asked.at(-1)?.ended
  const own: WaitingCommit = {
    tabId,
    staged,
    left: staged,
    commit,
    ended: Promise.resolve(),
    isAmong: () => asked.includes(own),
    leave: () => change(asked.filter((other) => other !== own)),
  }
  change([...asked, own])
  own.ended = run()
  return own.ended

  async function run(): Promise<void> {
    try {
      if (ahead) {
        await ahead.catch(() => {}) // whoever asked for it learns of its failure
        await answeredSoFar(get()) // such as a BEGIN
      }
      const copies = copiesFilled(own.left)
      if (copies) await copies
      if (!own.isAmong()) return
      const ids = new Set(editsOf(get().pendingEditsByTab, tabId).map(({ id }) => id))
      own.left = own.left.filter(({ id }) => ids.has(id)) // the others were discarded meanwhile
      if (own.left.length > 0) await own.commit(own.left)
    } finally {
      if (own.isAmong()) own.leave()
    }
  }
}

export function runningCommit(): AskedCommit | undefined {
  return asked[0]
}

/** The commit that saves exactly this: whoever presses the key twice asks for nothing more. */
export function commitOf(tabId: string, staged: Edits): AskedCommit | undefined {
  return asked.find((commit) => commit.tabId === tabId && commit.staged === staged)
}

/** Takes note of what has become of a tab's edits, also for its commits that still wait. */
export function settleAsked(tabId: string, change: (edits: Edits) => Edits): void {
  for (const one of asked) if (one.tabId === tabId) one.left = change(one.left)
}

/** Takes back a tab's commit that has not begun. Returns whether there was one. */
export function withdrawCommit(tabId: string): boolean {
  const waiting = waitingCommit(tabId)
  waiting?.leave()
  return waiting !== undefined
}

function waitingCommit(tabId: string): WaitingCommit | undefined {
  return asked.slice(1).find((commit) => commit.tabId === tabId)
}
