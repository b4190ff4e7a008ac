// Does Enter take the outlined suggestion, or begin a new line? The list opens by itself, and what was typed may
// be a finished word that we don't know: a table that another program made, an alias, new syntax. So Enter begins a
// new line, and takes a suggestion only after the user has moved in the list. Tab always takes it.

import { monaco } from './monaco'

const COMPLETES = 'ketrel-enter-completes'

const { KeyCode } = monaco

// An arrow key belongs to an open list. The editor itself would move the caret when the list has only one line.
monaco.editor.addKeybindingRules([
  { keybinding: KeyCode.DownArrow, command: 'selectNextSuggestion', when: 'suggestWidgetVisible' },
  { keybinding: KeyCode.UpArrow, command: 'selectPrevSuggestion', when: 'suggestWidgetVisible' },
])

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
