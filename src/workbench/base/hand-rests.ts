// May an answer still move the focus, the selection or the tab in front? Only while the hand rests: once the user has
// pressed a key or the pointer since asking, the next press is meant for what stands there now. An answer that comes
// later may show that it is there, but moves, opens and closes nothing.

const DOUBLE_CLICK_MS = 500
const DOUBLE_CLICK_PX = 5
const STILL_MS = 100
/** A press that comes later after a change was made in sight of it. */
export const ON_ITS_WAY_MS = 300

let presses = 0
let lastPointer = { x: -1, y: -1, at: -Infinity }
let isActing = false
// The movement that leads to the next press: where and when it began. It begins anew after a press and after a rest.
let movement = { from: { x: -1, y: -1 }, since: -Infinity, isOver: false }
let lastMove = { x: -1, y: -1, at: -Infinity }

if (typeof window !== 'undefined') {
  window.addEventListener('keydown', ({ repeat }) => void (repeat || presses++), true)
  window.addEventListener('pointerdown', notePointer, true)
  window.addEventListener('pointermove', noteMovement, true)
  for (const act of ['keydown', 'input', 'pointerdown', 'click']) {
    window.addEventListener(act, noteAct, true)
  }
}

/** Call it when you ask. The function that it returns says whether the user has pressed nothing since. */
export function watchHand(): () => boolean {
  const before = presses
  return () => presses === before
}

/**
 * Whether the page is still handling a press, a key or typed text. What changes now was changed by the user, and not by
 * an answer: those arrive in a task of their own.
 */
export function isHandActing(): boolean {
  return isActing
}

/**
 * Whether the hand was on its way to its last press when something came to lie there, or rested there already. Whoever
 * sets out afterwards has seen it. Times are those of events.
 */
export function hadSetOutBefore(arrivedAt: number): boolean {
  const { from, since } = movement
  const isResting = Math.hypot(lastPointer.x - from.x, lastPointer.y - from.y) < DOUBLE_CLICK_PX
  return (isResting || since < arrivedAt) && lastPointer.at < arrivedAt + ON_ITS_WAY_MS
}

/** Whether the hand has set out anew since then, and so has seen what changed. The time is that of an event. */
export function hasSetOutSince(changedAt: number): boolean {
  return movement.since > changedAt
}

function noteAct(): void {
  if (isActing) return
  isActing = true
  setTimeout(() => (isActing = false))
}

function noteMovement({ clientX: x, clientY: y, timeStamp: at, buttons }: PointerEvent): void {
  if (buttons !== 0) return // the press is still going on
  const isNew = movement.isOver || at - lastMove.at > STILL_MS
  if (isNew) movement = { from: lastMove, since: at, isOver: false }
  lastMove = { x, y, at }
}

function notePointer({ clientX: x, clientY: y, timeStamp: at }: PointerEvent): void {
  const moved = Math.hypot(x - lastPointer.x, y - lastPointer.y)
  // The second half of a double click belongs to the first.
  const isSecondHalf = at - lastPointer.at < DOUBLE_CLICK_MS && moved < DOUBLE_CLICK_PX
  lastPointer = { x, y, at }
  movement = { ...movement, isOver: true }
  if (!isSecondHalf) presses++
}
