// What the shell draws above every page: the menu bar, message boxes, file and folder dialogs. It runs in
// a world of its own before any script of the page, and remembers nothing from one page to the next.
import {
  MENU_BAR_HEIGHT,
  SHELL_RECEIVER,
  type ShownPage,
  type ToShellUi,
} from '../../shared/shell/ui-messages'
import { FileDialog } from './file-dialog'
import { followTheme, groundIsDark, wearTheme } from './follow-theme'
import { Ground } from './ground'
import { MenuBar } from './menu-bar'
import { bringFont } from './bring-font'
import { askMessage } from './message-box'
import { settleRequest, tellShell } from './shell-link'
import { watchPage } from './watch-page'

// In a frame, window differs from window.top, so nothing starts there and the bar is drawn once
// per page.
if (window === window.top) start()

function start(): void {
  const ground = new Ground()
  const menuBar = new MenuBar(ground, (menu, item) =>
    tellShell({ type: 'menu-chosen', menu, item }),
  )
  watchPage(menuBar)
  // An entry lives from the showing of a question until its answer or its withdrawal, whichever
  // comes first.
  const withdraw = new Map<number, () => void>() // by the number of the open question

  // The receiver is set at once, while the root may still be missing; messages arrive as JSON
  // text.
  Object.assign(globalThis, {
    [SHELL_RECEIVER]: (text: string) => receive(JSON.parse(text) as ToShellUi),
  })
  whenRootExists((root) => {
    // With border-box, the padding that makes room for the menu bar counts within any height set
    // on the root instead of adding to it.
    root.style.boxSizing = 'border-box'
    root.style.paddingTop = `${MENU_BAR_HEIGHT}px`
    ground.standOn(root)
    // Told last, when the ground already stands on the root.
    tellShell({ type: 'ready' })
  })

  function receive(message: ToShellUi): void {
    switch (message.type) {
      case 'page':
        return wearPage(message.page)
      case 'menu-bar':
        return menuBar.show(message.menus)
      case 'ask':
      case 'choose-open':
      case 'choose-save':
        menuBar.leave()
        withdraw.set(message.id, showQuestion(message))
        return
      case 'withdraw':
        // An id that was already answered has no entry, so a late withdrawal does nothing. For a
        // message box, withdrawing only closes it and sends no answer.
        withdraw.get(message.id)?.()
        withdraw.delete(message.id)
        return
      case 'reply':
      case 'refusal':
        return settleRequest(message)
    }
  }

  function showQuestion(
    message: Extract<ToShellUi, { type: 'ask' | 'choose-open' | 'choose-save' }>,
  ): () => void {
    const { id, type } = message
    if (type === 'ask') {
      return askMessage(ground, message.question, (button) => {
        // The box has closed itself before this runs, so only the entry is left to remove.
        withdraw.delete(id)
        tellShell({ type: 'answer', id, button })
      })
    }
    // A save task gets its kind here; a task for opening takes it from its question.
    const task =
      type === 'choose-save'
        ? ({ ...message, kind: 'save' } as const)
        : { ...message, kind: message.question.kind }
    const dialog = new FileDialog(ground, task, (paths) => {
      withdraw.delete(id)
      tellShell({ type: 'chosen-files', id, paths })
    })
    return () => dialog.withdraw()
  }

  function wearPage(page: ShownPage): void {
    const { floor } = ground
    // A loaded page sets the theme and its changes are reported to the shell. In any other state
    // the floor wears the theme sent along, or else one that is as dark as the ground.
    if (page.state === 'loaded') {
      followTheme(document.documentElement, floor, (theme) => tellShell({ type: 'theme', theme }))
    } else {
      wearTheme(floor, page.theme ?? { dark: groundIsDark() })
      bringFont()
    }
    floor.dataset.page = page.state
    menuBar.usable = page.state === 'loaded'
  }
}

/** The script comes before the page's first element. */
function whenRootExists(act: (root: HTMLElement) => void): void {
  // An existing root is used at once. Otherwise the observer watches the document's direct
  // children and disconnects before acting, so that `act` runs once.
  if (document.documentElement) return act(document.documentElement)
  new MutationObserver((_changes, observer) => {
    if (!document.documentElement) return
    observer.disconnect()
    act(document.documentElement)
  }).observe(document, { childList: true })
}
