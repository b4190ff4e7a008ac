// Acts on an event once the page has had its say. A listener at the window would miss what the page
// stops on its way up, so this one climbs along and is the last to hear it at every step.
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

/** Whatever the browser would still do by itself. */
export function stopUnlessTaken(event: Event): void {
  afterPage(event, () => event.preventDefault())
}
