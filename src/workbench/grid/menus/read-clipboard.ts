// Reads the clipboard for the menu entry "Paste". The page itself may not, so the shell pastes, as it does for
// the menu bar, and the text is caught here, whatever has the focus.

import { ipc } from '../../base/ipc'

const PATIENCE_MS = 2000

export function readClipboard(): Promise<string> {
  return new Promise((resolve, reject) => {
    const end = new AbortController()
    const timer = setTimeout(() => {
      end.abort()
      reject(new Error('Nothing was pasted.'))
    }, PATIENCE_MS)
    const take = (event: ClipboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      clearTimeout(timer)
      end.abort()
      resolve(event.clipboardData?.getData('text/plain') ?? '')
    }
    window.addEventListener('paste', take, { capture: true, signal: end.signal })
    void ipc.window.paste()
  })
}
