// May an answer still move the focus, the selection or the tab in front? Only while the hand rests: once the user has
// pressed a key or the pointer since asking, the next press is meant for what stands there now. An answer that comes
// later may show that it is there, but moves, opens and closes nothing.

const DOUBLE_CLICK_MS = 500
const DOUBLE_CLICK_PX = 5

let presses = 0
let lastPointer = { x: -1, y: -1, at: -Infinity }

if (typeof window !== 'undefined') {
  window.addEventListener('keydown', ({ repeat }) => void (repeat || presses++), true)
  window.addEventListener('pointerdown', notePointer, true)
}

/** Call it when you ask. The function that it returns says whether the user has pressed nothing since. */
export function watchHand(): () => boolean {
  const before = presses
  return () => presses === before
}

function notePointer({ clientX: x, clientY: y, timeStamp: at }: PointerEvent): void {
  const moved = Math.hypot(x - lastPointer.x, y - lastPointer.y)
  // The second half of a double click belongs to the first.
  const isSecondHalf = at - lastPointer.at < DOUBLE_CLICK_MS && moved < DOUBLE_CLICK_PX
  lastPointer = { x, y, at }
  if (!isSecondHalf) presses++
}
