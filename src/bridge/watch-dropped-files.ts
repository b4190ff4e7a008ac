// Files that the user drops on the window. Only the shell can tell where they lie, so they are kept here
// until it asks for them.

import { TAKE_DROPPED_FILES } from '../shared/bridge/page-hooks'

export function watchDroppedFiles(onDrop: (dropId: number) => void): void {
  const drops = new Map<number, File[]>()
  let lastId = 0

  addEventListener('dragover', (event) => {
    if (event.dataTransfer?.types.includes('Files')) event.preventDefault()
  })
  addEventListener('drop', (event) => {
    const files = [...(event.dataTransfer?.files ?? [])]
    // A part of the page that takes the files itself, such as images for a chat, has prevented the default.
    if (!event.isTrusted || files.length === 0 || event.defaultPrevented) return
    event.preventDefault()
    drops.set(++lastId, files)
    onDrop(lastId)
  })

  Object.defineProperty(window, TAKE_DROPPED_FILES, {
    value: (dropId: number) => {
      const files = drops.get(dropId) ?? []
      drops.delete(dropId)
      return files
    },
  })
}
