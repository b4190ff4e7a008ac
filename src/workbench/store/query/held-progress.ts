// Shows how far a script is only now and then, since drawing takes longer than a small statement does. Code
// that must know from the tab which statement runs calls `showHeldProgress` first.

const PAUSE_MS = 200

let held: (() => void) | undefined // one is enough: one script runs at a time
let timer: ReturnType<typeof setTimeout> | undefined

export function holdProgress(show: () => void): void {
  held = show
  timer ??= setTimeout(showHeldProgress, PAUSE_MS)
}

export function showHeldProgress(): void {
  const show = held
  clearTimeout(timer)
  held = timer = undefined
  show?.()
}
