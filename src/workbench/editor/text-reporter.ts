// Tells the owner of a text what was typed. Putting a long text together takes longer than a key press may,
// so a long one is told when typing pauses, and before anything else happens to it.

import { LAST_MOMENTS } from '../store/tabs/tab-persistence'
import type { monaco } from './monaco'

const LONG_TEXT = 50_000 // characters
const PAUSE_MS = 400

export interface TextReporter {
  noteChange(): void
  /** Tells now what was not told yet. Gives whether there was anything. */
  flush(): boolean
  dispose(): void
}

export function createTextReporter(
  editor: monaco.editor.ICodeEditor,
  tell: (text: string) => void,
): TextReporter {
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush(): boolean {
    if (timer === undefined) return false
    clearTimeout(timer)
    timer = undefined
    const model = editor.getModel() // none once its tab is closed
    if (model) tell(model.getValue())
    return true
  }

  // Whoever saves the work as the page goes must find all of it.
  for (const moment of LAST_MOMENTS) window.addEventListener(moment, flush, { capture: true })

  return {
    flush,
    noteChange() {
      clearTimeout(timer)
      const isLong = (editor.getModel()?.getValueLength() ?? 0) > LONG_TEXT
      timer = setTimeout(flush, PAUSE_MS)
      if (!isLong) flush()
    },
    dispose() {
      clearTimeout(timer)
      for (const moment of LAST_MOMENTS) {
        window.removeEventListener(moment, flush, { capture: true })
      }
    },
  }
}
