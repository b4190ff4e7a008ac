// Where are the carets once the text has changed? The editor takes a thousand changes for one, and would leave
// them at the same count of characters, which may be in another statement.

import { placeAfterEdits, textEdits, type TextEdit } from '../base/text-edits'
import { monaco } from './monaco'

/** To be called before the change. The function it returns is for after it. */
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

/** "Replace all" of the editor's own search. */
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
