// The steps in which the staged edits of the tabs came about, so that each can be undone, and done again. A step
// fits only the very list that it led to: anything else that changes the list, such as a commit, ends it.

import type { PendingEdit } from './pending-edit'

type Edits = readonly PendingEdit[]

export type Way = 'undo' | 'redo'

export interface EditStep {
  readonly tabId: string
  readonly connectionGen: number
  readonly before: Edits
  readonly after: Edits
}

const MOST_STEPS = 100
const MOST_EDITS = 200_000 // in the lists of all steps together, since one step may paste thousands of cells

// The steps of all tabs, the newest last. An undone step lies the other way round, since redo takes back the undo.
const steps: Record<Way, readonly EditStep[]> = { undo: [], redo: [] }
let joined: Set<string> | undefined // the tabs that have their step already, during `asOneStep`

/** Lets all that `change` stages be undone at once. */
export function asOneStep<Result>(change: () => Result): Result {
  if (joined) return change()
  joined = new Set()
  try {
    return change()
  } finally {
    joined = undefined
  }
}

export function noteStep(step: EditStep): void {
  const { tabId, before, after } = step
  const last = lastStep(tabId, 'undo')
  const follows = last?.after === before
  if (!follows) forgetSteps(tabId)
  steps.redo = steps.redo.filter((undone) => undone.tabId !== tabId)
  if (follows && joined?.has(tabId)) {
    steps.undo = steps.undo.map((other) => (other === last ? { ...last, after } : other))
    return
  }
  joined?.add(tabId)
  steps.undo = withStep(steps.undo, step)
}

/** Lets go of the oldest steps where there are too many. */
function withStep(others: readonly EditStep[], step: EditStep): readonly EditStep[] {
  const kept = [...others, step].slice(-MOST_STEPS)
  let size = kept.reduce((sum, { before }) => sum + before.length, 0)
  while (size > MOST_EDITS && kept.length > 1) size -= kept.shift()!.before.length
  return kept
}

export function lastStep(tabId: string, way: Way): EditStep | undefined {
  return steps[way].findLast((step) => step.tabId === tabId)
}

/** Notes that this step was undone, or done again. */
export function turnStep(step: EditStep, way: Way): void {
  const back = way === 'undo' ? 'redo' : 'undo'
  steps[way] = steps[way].filter((other) => other !== step)
  steps[back] = withStep(steps[back], { ...step, before: step.after, after: step.before })
}

/** Ends what can be undone and done again, in one tab or in all. */
export function forgetSteps(tabId?: string): void {
  for (const way of ['undo', 'redo'] as const) {
    steps[way] = steps[way].filter((step) => tabId !== undefined && step.tabId !== tabId)
  }
}
