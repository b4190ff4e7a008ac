// The editors of single values that are open right now. What is being typed into them belongs to what the user
// saves, so a command that saves, or that leaves the rows, lets them finish first.

type Finish = () => boolean

const openEditors = new Set<Finish>()
const waiting = new Set<() => void>()

/** `finish` stages the typed value, and gives false when it cannot. Returns what ends the offer. */
export function offerToFinish(finish: Finish): () => void {
  openEditors.add(finish)
  return () => {
    openEditors.delete(finish)
    if (waiting.size > 0) setTimeout(runWaiting) // the editor of the next cell may open in its place
  }
}

/** For what would take the rows from under an editor. Returns what gives the action up. */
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

/** False when a value is still being typed that cannot be staged; its editor says why. */
export function finishOpenEditor(): boolean {
  const finished = [...openEditors].map((finish) => finish())
  return !finished.includes(false)
}
