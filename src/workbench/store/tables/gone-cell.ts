// Was an arrow meant for a cell whose row has just gone? Whoever was in the middle of something goes on for a moment, and
// that must not select another row.

const STILL_MEANT_MS = 1000

let isMeantUntil = -Infinity

export function noteGoneCell(): void {
  isMeantUntil = performance.now() + STILL_MEANT_MS
}

export function isMeantForGoneCell(): boolean {
  return performance.now() < isMeantUntil
}
