// The editors of single values that are open right now. What is being typed into them belongs to what the user
// saves, so a command that saves, or that leaves the rows, lets them finish first.

type Finish = () => boolean

const openEditors = new Set<Finish>()

/** `finish` stages the typed value, and gives false when it cannot. Returns what ends the offer. */
export function offerToFinish(finish: Finish): () => void {
  openEditors.add(finish)
  return () => openEditors.delete(finish)
}

/** False when a value is still being typed that cannot be staged; its editor says why. */
export function finishOpenEditor(): boolean {
  const finished = [...openEditors].map((finish) => finish())
  return !finished.includes(false)
}
