// Lets the user type the closing brackets and quotes that the editor has added by itself.

import { useSession } from '../store/use-session'
import { monaco } from './monaco'
import { typedClosing } from './typed-closing'

const CLOSING = /^[)\]}'"`]$/

export function typeOverBracket(editor: monaco.editor.IStandaloneCodeEditor): void {
  editor.onKeyDown((event) => {
    const { key, ctrlKey, altKey, metaKey, isComposing } = event.browserEvent
    const isShortcut = metaKey || ctrlKey !== altKey // both together type a sign on many keyboards
    const model = editor.getModel()
    const [selection, ...others] = editor.getSelections() ?? []
    if (!CLOSING.test(key) || isShortcut || isComposing || !model || !selection?.isEmpty()) return
    if (others.length > 0 || editor.getOption(monaco.editor.EditorOption.readOnly)) return

    const caret = selection.getPosition()
    const engine = useSession.getState().activeConfig?.engine
    const target = typedClosing(model.getValue(), model.getOffsetAt(caret), key, engine)
    if (target === undefined) return
    event.preventDefault()
    event.stopPropagation()
    if (target === 'alone') {
      const range = monaco.Range.fromPositions(caret)
      editor.executeEdits('ketrel', [{ range, text: key, forceMoveMarkers: true }])
      return
    }
    const sign = model.getPositionAt(target).delta(0, -1)
    if (sign.lineNumber === caret.lineNumber) return editor.setPosition(sign.delta(0, 1))
    // It comes up to the caret. On a line of its own it keeps its indent.
    const isOnOwnLine = model.getLineFirstNonWhitespaceColumn(caret.lineNumber) === 0
    const from = isOnOwnLine ? caret.with(undefined, 1) : caret
    const to = isOnOwnLine ? sign.with(undefined, 1) : sign
    editor.pushUndoStop()
    editor.executeEdits('ketrel', [{ range: monaco.Range.fromPositions(from, to), text: '' }])
    editor.setPosition(from.delta(0, sign.column - to.column + 1))
    editor.pushUndoStop()
  })
}
