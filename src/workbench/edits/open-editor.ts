// The cell editor that is open right now. What is being typed into it belongs to what the user saves, so a
// command that saves, or that leaves the rows, lets it finish first.

type Finish = () => boolean

let openEditor: Finish | undefined

/** `finish` stages the typed value, and gives false when it cannot. Returns what ends the offer. */
export function offerToFinish(finish: Finish): () => void {
  openEditor = finish
  return () => {
    if (openEditor === finish) openEditor = undefined
  }
}

/** False when a value is still being typed that cannot be staged; its editor says why. */
export function finishOpenEditor(): boolean {
  return openEditor?.() ?? true
}
