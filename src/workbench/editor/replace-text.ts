// Puts a text changed elsewhere into the editor as one step that can be undone, and only where it differs, so
// that folds and the scroll position stay, and each caret at its word.

import { textEdits } from '../base/text-edits'
import { noteCarets } from './note-carets'
import { monaco } from './monaco'

export function replaceText(editor: monaco.editor.ICodeEditor, given: string): void {
  const model = editor.getModel()
  if (!model) return
  const before = model.getValue()
  const text = given.replace(/\r\n|\r|\n/g, model.getEOL()) // a text in the editor has one kind of line end
  if (text === before) return
  const edits = textEdits(before, text)
  const changes = edits.map(({ start, end, text }) => ({
    range: monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end)),
    text,
  }))
  const caretsAfter = noteCarets(editor, model)
  const isCaretSeen = isInSight(editor)
  model.pushStackElement()
  model.pushEditOperations(editor.getSelections(), changes, () => caretsAfter(edits))
  model.pushStackElement()
  // An editor without the focus does not apply the carets that the edit returns.
  editor.setSelections(caretsAfter(edits))
  if (isCaretSeen) editor.revealPositionInCenterIfOutsideViewport(editor.getPosition()!)
}

function isInSight(editor: monaco.editor.ICodeEditor): boolean {
  const caret = editor.getPosition()
  return caret !== null && editor.getVisibleRanges().some((range) => range.containsPosition(caret))
}
