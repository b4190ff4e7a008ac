// Drawing takes longer than a small statement does, so a script shows how far it is only now and then.
// Whoever must know from the tab which statement runs has it brought up to date first.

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
