// A hand that is on its way while an answer arrives: it presses where a control lay, just when another has come there.
import type { Locator } from 'playwright-core'

export interface LatePress {
  readonly name: string // of what was hit
  readonly isTaken: boolean
  readonly isDimmed: boolean
}

/** Acts within the page, since a real click may come too late on a busy machine. */
export function pressAsItMoves(aimed: Locator): Promise<LatePress> {
  return aimed.evaluate(async (control) => {
    const place = { clientX: 0, clientY: 0 }
    const controlThere = () =>
      document.elementFromPoint(place.clientX, place.clientY)?.closest('button, [role^="tree"], tr')
    const nameOf = (control?: Element | null) => control?.ariaLabel ?? control?.textContent ?? ''
    const aimedName = nameOf(control)
    // The hand has been on its way for a moment when something moves.
    for (let since = performance.now(); performance.now() - since < 120;) {
      if (controlThere() !== control) {
        const { left, top, width, height } = control.getBoundingClientRect()
        Object.assign(place, { clientX: left + width / 2, clientY: top + height / 2 })
        since = performance.now()
      }
      window.dispatchEvent(new PointerEvent('pointermove', place))
      await new Promise(requestAnimationFrame)
    }
    for (;;) {
      const hit = controlThere()
      // Rows take over the elements of others.
      if (hit && (hit !== control || nameOf(hit) !== aimedName)) {
        const press = { bubbles: true, cancelable: true, detail: 1, ...place }
        hit.dispatchEvent(new PointerEvent('pointerdown', press))
        const isTaken = hit.dispatchEvent(new MouseEvent('click', press))
        return { name: nameOf(hit), isTaken, isDimmed: hit.ariaDisabled === 'true' }
      }
      window.dispatchEvent(new PointerEvent('pointermove', place))
      await new Promise(requestAnimationFrame)
    }
  })
}
