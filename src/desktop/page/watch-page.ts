// What the shell does with keys, wheel and right clicks while the page has them: it opens the menu bar,
// runs the menu's shortcuts, and stops what the browser would do by itself.
import { afterPage, stopUnlessTaken } from './after-page'
import { isBrowserKey } from './browser-keys'
import type { MenuBar } from './menu-bar'
import { isMac } from './shortcut'

export function watchPage(menuBar: MenuBar): void {
  let altAlone = false // pressed, and nothing else since

  listen('keydown', (event) => {
    altAlone = event.key === 'Alt' && !isMac
    const chooseItem = menuBar.itemFor(event)
    if (!chooseItem && !isBrowserKey(event, isMac)) return
    afterPage(event, () => {
      if (event.defaultPrevented) return
      event.preventDefault()
      if (event.key === 'F10') menuBar.enter()
      else chooseItem?.()
    })
  })
  listen('keyup', (event) => {
    if (event.key === 'Alt' && altAlone) menuBar.enter()
  })
  listen('pointerdown', () => {
    altAlone = false
  })
  listen('contextmenu', stopUnlessTaken)
  listen('wheel', (event) => {
    altAlone = false // Alt was held to scroll sideways or faster
    if (event.ctrlKey || event.metaKey) stopUnlessTaken(event) // zoom, also by two fingers
  })
  listen('blur', () => {
    altAlone = false
  })
}

function listen<Type extends keyof WindowEventMap>(
  type: Type,
  hear: (event: WindowEventMap[Type]) => void,
): void {
  const options = { capture: true, passive: false }
  window.addEventListener(type, (event) => event.isTrusted && hear(event), options)
}
