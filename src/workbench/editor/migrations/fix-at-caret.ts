// Finds the repair that the migration linter offers at the caret. The marks are made in another file, since
// they need the whole code editor, and the menu that offers the repair loads before it.

import type { monaco } from '../monaco'
import type { LintFinding, LintFix } from './finding'

export interface EditorFix {
  readonly label: string
  apply(): void
}

/** The findings in each text, with the version of the text for which they hold. */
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
