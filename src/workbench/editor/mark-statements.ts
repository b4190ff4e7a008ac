// Marks in the text which statement runs and which one failed, with the server's words.

import { readableText } from '../base/readable-text'
import type { TextRange } from '../store/session/workbench-tab'
import { errorPlace } from './error-place'
import { monaco } from './monaco'

const OWNER = 'ketrel'

// Errors that were already scrolled to. A tab that is shown again must not jump back to its old error.
const shownErrors = new WeakSet<TextRange>()

export interface StatementMarks {
  readonly runningRange: TextRange | null
  readonly errorRange: TextRange | null
  readonly errorMessage?: string | null | undefined
}

/** Returns a function that removes the marks. */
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
    const message = readableText(errorMessage?.trim() || 'Query failed')
    const place = errorPlace(model.getValue().slice(errorRange.start, errorRange.end), message)
    const start = errorRange.start + (place?.start ?? 0)
    const end = place ? errorRange.start + place.end : errorRange.end
    const range = rangeIn(model, { start, end })
    decorations.push({
      range: rangeIn(model, errorRange),
      options: { isWholeLine: true, linesDecorationsClassName: 'ketrel-error-lines' },
    })
    monaco.editor.setModelMarkers(model, OWNER, [
      { ...range, message, severity: monaco.MarkerSeverity.Error },
    ])
    if (!shownErrors.has(errorRange)) editor.revealRangeInCenterIfOutsideViewport(range)
    shownErrors.add(errorRange)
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
