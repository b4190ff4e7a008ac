// The editor indents a new line and closes a bracket only behind text that it has already told apart into words
// and brackets, and it does that in idle moments. A busy page has none, and fast typing would lose its indents.

import type { monaco } from './monaco'

const MOST_CHARS = 50_000 // before the caret; more could take as long as the typing itself

interface Tokenized {
  readonly tokenization: { forceTokenization(lineNumber: number): void }
}

export function keepUpWithTyping(editor: monaco.editor.IStandaloneCodeEditor): void {
  editor.onKeyDown(() => {
    const model = editor.getModel()
    const caret = editor.getPosition()
    if (!model || !caret || model.getOffsetAt(caret) > MOST_CHARS) return
    const { tokenization } = model as unknown as Tokenized
    tokenization.forceTokenization(caret.lineNumber)
  })
}
