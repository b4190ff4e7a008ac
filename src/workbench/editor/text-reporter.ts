// Reports typed text to the component that owns it. Reading out a long text at each key would slow down
// typing, so it is reported when typing pauses, or earlier when something needs it.

import { LAST_MOMENTS } from '../store/tabs/tab-persistence'
import type { monaco } from './monaco'

const LONG_TEXT = 50_000 // characters
const PAUSE_MS = 400

export interface TextReporter {
  noteChange(): void
  /** Reports changes that were not reported yet. Returns whether there were any. */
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

  // All text must be reported before the page closes and its work is saved.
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
