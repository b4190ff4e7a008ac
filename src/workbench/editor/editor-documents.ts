// Keeps the text of each tab in the editor, with its undo steps, caret, scroll position and folds, until the
// tab is closed.

import { useSession } from '../store/use-session'
import { monaco } from './monaco'

export interface EditorDocument {
  readonly model: monaco.editor.ITextModel
  viewState: monaco.editor.ICodeEditorViewState | null
}

const documents = new Map<string, EditorDocument>() // by tab id

useSession.subscribe(({ tabs }, previous) => {
  if (tabs === previous.tabs || documents.size === 0) return
  for (const [tabId, { model }] of documents) {
    if (tabs.some(({ id }) => id === tabId)) continue
    documents.delete(tabId)
    setTimeout(() => model.dispose()) // first the next tab is shown, or the editor would lose the focus
  }
})

export function documentOf(tabId: string, text: string, languageId: string): EditorDocument {
  const known = documents.get(tabId)
  if (known) return known
  const made = { model: monaco.editor.createModel(text, languageId), viewState: null }
  documents.set(tabId, made)
  return made
}
