// Acts on an event after the page has handled it. A listener at the window would miss an event that the
// page stops on its way up, so this one moves along and is the last to be called at every step.
export function afterPage(event: Event, act: () => void): void {
  const way = event.composedPath()
  climb(0)

  function climb(step: number): void {
    const hear = (heard: Event) => {
      if (heard !== event) return // left over from an event that never came this far
      if (event.cancelBubble || step === way.length - 1) act()
      else climb(step + 1)
    }
    way[step]?.addEventListener(event.type, hear, { once: true, passive: false })
  }
}

/** Prevents what the browser would do by itself, unless the page handles the event. */
export function stopUnlessTaken(event: Event): void {
  afterPage(event, () => event.preventDefault())
}
