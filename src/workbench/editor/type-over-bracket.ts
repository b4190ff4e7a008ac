// Lets the user type over a closing bracket on a later line. The editor closes each bracket by itself, and
// Enter moves the closing one down. Typing it by hand then moves the caret behind it instead of adding
// another.

import { sqlSkeleton } from '../../shared/sql/sql-skeleton'
import { useSession } from '../store/use-session'
import { monaco } from './monaco'

const openings: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }

export function typeOverBracket(editor: monaco.editor.IStandaloneCodeEditor): void {
  editor.onKeyDown((event) => {
    const { key, ctrlKey, altKey, metaKey, isComposing } = event.browserEvent
    const isShortcut = metaKey || ctrlKey !== altKey // both together type a sign on many keyboards
    const opening = openings[key]
    const model = editor.getModel()
    const [selection, ...others] = editor.getSelections() ?? []
    if (!opening || isShortcut || isComposing || !model || !selection?.isEmpty()) return
    if (others.length > 0 || editor.getOption(monaco.editor.EditorOption.readOnly)) return

    const caret = selection.getPosition()
    const bracket = bracketBelow(model, caret, key)
    if (!bracket || !wouldBeExtra(model, caret, opening + key)) return
    event.preventDefault()
    event.stopPropagation()
    // On a line of its own it keeps its indent.
    const isOnOwnLine = model.getLineFirstNonWhitespaceColumn(caret.lineNumber) === 0
    const from = isOnOwnLine ? caret.with(undefined, 1) : caret
    const to = isOnOwnLine ? bracket.with(undefined, 1) : bracket
    editor.pushUndoStop()
    editor.executeEdits('ketrel', [{ range: monaco.Range.fromPositions(from, to), text: '' }])
    editor.setPosition(from.delta(0, bracket.column - to.column + 1))
    editor.pushUndoStop()
  })
}

/**
 * Finds the closing bracket on a later line, after nothing but whitespace. On the caret's own line, the
 * editor finds it itself.
 */
function bracketBelow(
  model: monaco.editor.ITextModel,
  { lineNumber, column }: monaco.Position,
  bracket: string,
): monaco.Position | undefined {
  if (
    model
      .getLineContent(lineNumber)
      .slice(column - 1)
      .trim() !== ''
  )
    return undefined
  for (let line = lineNumber + 1; line <= model.getLineCount(); line++) {
    const start = model.getLineFirstNonWhitespaceColumn(line)
    if (start === 0) continue
    const isThere = model.getLineContent(line)[start - 1] === bracket
    return isThere ? new monaco.Position(line, start) : undefined
  }
  return undefined
}

/**
 * Whether another closing bracket would be one too many. In a comment or a string, a bracket is ordinary
 * text.
 */
function wouldBeExtra(
  model: monaco.editor.ITextModel,
  caret: monaco.Position,
  [opening = '', closing = '']: string,
): boolean {
  const engine = useSession.getState().activeConfig?.engine
  const before = model.getValueInRange(new monaco.Range(1, 1, caret.lineNumber, caret.column))
  const code = sqlSkeleton(model.getValue(), engine)
  return (
    sqlSkeleton(`${before}caret`, engine).endsWith('caret') &&
    code.split(opening).length === code.split(closing).length
  )
}
