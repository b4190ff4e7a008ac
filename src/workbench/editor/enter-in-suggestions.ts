// Does Enter take the first suggestion, or begin a new line? The list opens by itself, so Enter must not
// change what somebody types without looking. It takes the suggestion only where the typed word makes no
// sense yet, or after the user has moved in the list. Otherwise the first row is only outlined, and Tab takes
// it.

import { monaco } from './monaco'

const COMPLETES = 'ketrel-enter-completes'

const { KeyCode } = monaco
const LIST_KEYS = [KeyCode.DownArrow, KeyCode.UpArrow, KeyCode.PageDown, KeyCode.PageUp]

export function guardEnter(editor: monaco.editor.IStandaloneCodeEditor): void {
  const { classList } = editor.getContainerDomNode()
  editor.onDidChangeModelContent(() => classList.remove(COMPLETES))
  editor.onKeyDown(({ keyCode, ctrlKey }) => {
    if (LIST_KEYS.includes(keyCode) || (ctrlKey && keyCode === KeyCode.Space)) {
      classList.add(COMPLETES)
    } else if (keyCode === KeyCode.Enter && !classList.contains(COMPLETES)) {
      editor.trigger('ketrel', 'hideSuggestWidget', null)
    }
  })
}

/** Lets Enter take the first suggestion until the text changes again. */
export function letEnterComplete(model: monaco.editor.ITextModel): void {
  const editor = monaco.editor.getEditors().find((shown) => shown.getModel() === model)
  editor?.getContainerDomNode().classList.add(COMPLETES)
}
