// Keeps the carets at their words when the whole text changes. The editor treats a thousand changes as one
// and would leave the carets at the same offsets, perhaps in another statement.

import { placeAfterEdits, textEdits, type TextEdit } from '../base/text-edits'
import { monaco } from './monaco'

/**
 * Call this before the change, and the function that it returns after it, which then returns the new
 * selections.
 */
export function noteCarets(
  editor: monaco.editor.ICodeEditor,
  model: monaco.editor.ITextModel,
): (edits?: readonly TextEdit[]) => monaco.Selection[] {
  const before = model.getValue()
  const carets = (editor.getSelections() ?? []).map((selection) => ({
    anchor: model.getOffsetAt(selection.getSelectionStart()),
    caret: model.getOffsetAt(selection.getPosition()),
  }))
  return (edits = textEdits(before, model.getValue())) => {
    const positionOf = (offset: number) =>
      model.getPositionAt(placeAfterEdits(before, edits, offset))
    return carets.map(({ anchor, caret }) =>
      monaco.Selection.fromPositions(positionOf(anchor), positionOf(caret)),
    )
  }
}

interface FindController extends monaco.editor.IEditorContribution {
  replaceAll(): boolean
}

/** Keeps the carets at their words when the user replaces all matches in the editor's own search. */
export function keepCaretsOnReplaceAll(editor: monaco.editor.ICodeEditor): void {
  const finder = editor.getContribution<FindController>('editor.contrib.findController')
  if (!finder) return
  const replaceAll = finder.replaceAll.bind(finder)
  finder.replaceAll = () => {
    const model = editor.getModel()
    const caretsAfter = model && noteCarets(editor, model)
    const isDone = replaceAll()
    if (caretsAfter) editor.setSelections(caretsAfter())
    return isDone
  }
}
