// Opens a connection again that has ended while nobody used it, such as after the computer slept. Begins with the next
// press of a key or the pointer, so that it is there when the user runs or saves something.

import { ipc } from '../base/ipc'

export function wakeOnNextPress(): void {
  const wake = () => {
    stop()
    ipc.conn.wake().catch((error: unknown) => {
      console.error('[ketrel] conn.wake failed', error) // what the user does next tries again
    })
  }
  const stop = () => {
    window.removeEventListener('keydown', wake, true)
    window.removeEventListener('pointerdown', wake, true)
  }
  window.addEventListener('keydown', wake, true)
  window.addEventListener('pointerdown', wake, true)
}
