// Which elements of the page does a row of a long list use? A row that comes into sight takes over those of
// one that left: changing their texts costs the browser a fraction of making new elements.

import { useState } from 'react'

/** Returns the React key of the row at an index. Rows that stay in sight keep theirs. */
export function useRowSlots(start: number, end: number): (index: number) => number {
  const [drawn, setDrawn] = useState({ start, end, firstSlot: 0 })
  let { firstSlot } = drawn
  if (drawn.start !== start || drawn.end !== end) {
    // After a long jump none of the former rows is left, so the elements need not even change their order.
    const isJump = start >= drawn.end || end <= drawn.start
    if (!isJump) firstSlot += start - drawn.start
    setDrawn({ start, end, firstSlot })
  }
  const slots = 2 ** Math.ceil(Math.log2(Math.max(1, end - start))) // a power of two, so that the number seldom changes
  return (index) => (((firstSlot + index - start) % slots) + slots) % slots
}
