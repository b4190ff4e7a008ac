// The editors of single values that are open right now. What is being typed into them belongs to what the user
// saves, so a command that saves, or that leaves the rows, lets them finish first.

type Finish = () => boolean

const openEditors = new Set<Finish>()
const waiting = new Set<() => void>()

/**
 * Registers an open editor. `finish` stages the typed value, and returns false when it cannot. Call the
 * returned function when the editor closes.
 */
export function offerToFinish(finish: Finish): () => void {
  openEditors.add(finish)
  return () => {
    openEditors.delete(finish)
    if (waiting.size > 0) setTimeout(runWaiting) // later, since the editor of the next cell may open at once
  }
}

/**
 * Runs the action once no cell is being edited, since it would take the rows from under the editor. Returns a
 * function that gives the action up.
 */
export function whenNothingIsTyped(action: () => void): () => void {
  if (openEditors.size === 0) action()
  else waiting.add(action)
  return () => waiting.delete(action)
}

function runWaiting(): void {
  if (openEditors.size > 0) return
  const actions = [...waiting]
  waiting.clear()
  for (const action of actions) action()
}

/** Stages what is being typed into cells. Returns false when a value cannot be staged; its editor says why. */
export function finishOpenEditor(): boolean {
  const finished = [...openEditors].map((finish) => finish())
  return !finished.includes(false)
}
