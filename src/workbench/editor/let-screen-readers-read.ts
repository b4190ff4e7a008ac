// How can screen readers read the code editor's text without a change for anybody else? A page cannot find out
// whether there is one, so the text must always be there, and the editor's library then behaves differently.

import * as monaco from 'monaco-editor/editor/editor.api.js'
import { SimpleScreenReaderContent } from 'monaco-editor/editor/browser/controller/editContext/native/screenReaderContentSimple.js'

/** Runs once, before the first editor is created. */
export function letScreenReadersRead(): void {
  keepWrapping()
  ignoreOwnSelections()
}

/** Otherwise wrapped lines lose their indentation, and a long text takes ten times as long to wrap. */
function keepWrapping(): void {
  const { wrappingIndent, wrappingStrategy } = monaco.editor.EditorOptions
  const asChosen = (_environment: unknown, _options: unknown, value: unknown) => value
  for (const option of [wrappingIndent, wrappingStrategy]) {
    Object.assign(option, { compute: asChosen })
  }
}

/**
 * The editor copies its selection to a short extract that screen readers read, and follows when one of them moves
 * it there. It recognises its own copy by a tenth of a second: on a busy machine, "select all" would shrink to
 * the extract, and the next key replace only that. So it waits for the copy to be reported, however long it takes.
 */
function ignoreOwnSelections(): void {
  SimpleScreenReaderContent.prototype._setIgnoreSelectionChangeTime = function () {
    this._ignoreSelectionChangeTime = Infinity // the library clears it with the next report
  }
}
