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
    if (event.ctrlKey || event.metaKey) watchZoom()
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
    if (event.key === 'Control' || event.key === 'Meta') forgetZoom()
  })
  listen('pointerdown', () => {
    altAlone = false
  })
  listen('contextmenu', stopUnlessTaken)
  listen('blur', () => {
    altAlone = false
    forgetZoom()
  })
}

function listen<Type extends keyof WindowEventMap>(
  type: Type,
  hear: (event: WindowEventMap[Type]) => void,
): void {
  window.addEventListener(type, (event) => event.isTrusted && hear(event), true)
}

// Only while the key is held: a listener that may stop the wheel makes all scrolling wait for the page.
function watchZoom(): void {
  window.addEventListener('wheel', stopUnlessTaken, { capture: true, passive: false })
}

function forgetZoom(): void {
  window.removeEventListener('wheel', stopUnlessTaken, { capture: true })
}
