// Was a key meant for a cell whose row has just gone? Whoever is in the middle of typing goes on for a while, and
// the next arrow must not select another row for it.

const STILL_TYPING_MS = 1000 // from the row's end, and from each key to the next

let isMeantUntil = -Infinity

export function noteGoneCell(): void {
  isMeantUntil = performance.now() + STILL_TYPING_MS
}

export function isMeantForGoneCell(): boolean {
  if (performance.now() > isMeantUntil) return false
  noteGoneCell()
  return true
}
