// What the migration linter can repair where the caret stands. Apart from the marks, which need the whole code
// editor: the menu that offers the repair is there before it.

import type { monaco } from '../monaco'
import type { LintFinding, LintFix } from './finding'

export interface EditorFix {
  readonly label: string
  apply(): void
}

/** What was found in a text, as long as nobody changed it. */
export const marked = new WeakMap<
  monaco.editor.ITextModel,
  { version: number; findings: LintFinding[]; apply: (fix: LintFix) => void }
>()

export function fixAtCaret(editor: monaco.editor.ICodeEditor): EditorFix | undefined {
  const model = editor.getModel()
  const position = editor.getPosition()
  const found = model && marked.get(model)
  if (!found || !position || found.version !== model.getVersionId()) return undefined
  const fix = found.findings.find(
    ({ fix, start, end }) =>
      fix &&
      model.getPositionAt(start).lineNumber <= position.lineNumber &&
      model.getPositionAt(end).lineNumber >= position.lineNumber,
  )?.fix
  return fix && { label: fix.label, apply: () => found.apply(fix) }
}
