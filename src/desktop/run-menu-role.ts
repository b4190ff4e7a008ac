// What the standard items of the menu do.
import type { ShellWindow } from './desktop-shell'
import type { MenuRole } from './menu'

interface Application {
  /**
   * Undefined when there is no window; the roles that need one then do nothing, while quit and
   * about still work.
   */
  readonly window: ShellWindow | undefined
  quit(): void
  tellAbout(): void
}

/**
 * quit and tellAbout are taken out of the object and called without it, so they must not depend on
 * `this`.
 */
export function runMenuRole(role: MenuRole, { window, quit, tellAbout }: Application): void {
  switch (role) {
    case 'undo':
    case 'redo':
    case 'cut':
    case 'copy':
    case 'paste':
    case 'delete':
    case 'selectAll':
      // These seven share one call, because the role itself names the edit.
      return window?.edit(role)
    case 'minimize':
      return window?.minimize()
    case 'zoom':
      return window?.toggleMaximize()
    case 'toggleFullScreen':
      return window?.toggleFullScreen()
    case 'reload':
      return window?.askToReload()
    case 'developerTools':
      return window?.toggleDeveloperTools()
    case 'close':
      return window?.close()
    case 'quit':
      return quit()
    case 'about':
      return tellAbout()
  }
}
