// Runs in a world of its own in every page that the window shows, and tells us what the browser
// reports to pages only: size changes made by the window manager, the focus, and, by objecting to
// every unloading, that the user wants the window closed.
import type { IsolatedScript } from '../browser/browser-page'

export type WatchMessage = 'resized' | 'focused' | 'blurred'

export const watchScript: IsolatedScript = {
  world: 'ketrel-watch',
  binding: 'ketrelWatchSend',
  source: `if (window === window.top) {
    addEventListener('beforeunload', (event) => event.preventDefault())
    addEventListener('resize', () => ketrelWatchSend('resized'))
    addEventListener('focus', () => ketrelWatchSend('focused'))
    addEventListener('blur', () => ketrelWatchSend('blurred'))
    ketrelWatchSend(document.hasFocus() ? 'focused' : 'blurred')
  }`,
}
