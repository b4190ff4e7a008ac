// Marks in the text which statement runs and which one failed, with the server's words.

import type { TextRange } from '../store/workbench-tab'
import { monaco } from './monaco'

const OWNER = 'ketrel'

export interface StatementMarks {
  readonly runningRange: TextRange | null
  readonly errorRange: TextRange | null
  readonly errorMessage?: string | null | undefined
}

/** Gives back what takes the marks away again. */
export function markStatements(
  editor: monaco.editor.IStandaloneCodeEditor,
  { runningRange, errorRange, errorMessage }: StatementMarks,
): () => void {
  const model = editor.getModel()
  if (!model) return () => {}
  const decorations: monaco.editor.IModelDeltaDecoration[] = []
  if (runningRange) {
    decorations.push({
      range: rangeIn(model, runningRange),
      options: { isWholeLine: true, linesDecorationsClassName: 'ketrel-running-lines' },
    })
  }
  if (errorRange) {
    const range = rangeIn(model, errorRange)
    decorations.push({ range, options: { linesDecorationsClassName: 'ketrel-error-lines' } })
    const message = errorMessage?.trim() || 'Query failed'
    monaco.editor.setModelMarkers(model, OWNER, [
      { ...range, message, severity: monaco.MarkerSeverity.Error },
    ])
    editor.revealRangeInCenterIfOutsideViewport(range)
  }
  const marks = editor.createDecorationsCollection(decorations)
  return () => {
    marks.clear()
    if (!model.isDisposed()) monaco.editor.setModelMarkers(model, OWNER, [])
  }
}

function rangeIn(model: monaco.editor.ITextModel, { start, end }: TextRange): monaco.Range {
  return monaco.Range.fromPositions(model.getPositionAt(start), model.getPositionAt(end))
}
