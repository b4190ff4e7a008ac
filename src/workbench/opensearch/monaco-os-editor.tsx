// The code editor of the OpenSearch views. It is a separate module, loaded when the first one is shown.

import { useLayoutEffect, useRef } from 'react'
import { useWorkbench } from '../store/use-workbench'
import { MonacoSqlEditor } from '../editor/monaco-sql-editor'
import type { OsCodeEditorProps } from './os-code-editor'
import { languageIds, offerFields } from './os-languages'

/**
 * A constant, because a default written as a new array would run the layout effect below after
 * every render.
 */
const NO_FIELDS: readonly string[] = []

/**
 * The className is taken out of the props, as OsCodeEditor already puts it on the element around
 * this one. A null for fields is not replaced by the default and reaches offerFields as null.
 */
export function MonacoOsEditor({
  language,
  fields = NO_FIELDS,
  onCaret,
  className: _ofTheBox,
  ...editor
}: OsCodeEditorProps) {
  const focusNonce = useWorkbench((view) => view.editorFocusNonce)
  const box = useRef<HTMLDivElement>(null)
  // The completion provider finds the fields through the parent element of the editor's container,
  // so this box has to remain that parent.
  useLayoutEffect(() => offerFields(box.current!, fields), [fields])
  return (
    <div ref={box} className="h-full min-h-0">
      <MonacoSqlEditor
        {...editor}
        languageId={languageIds[language]}
        hideOverviewRuler
        {...(editor.tabId !== undefined && { focusNonce })}
        {...(onCaret && { onCursor: (cursor) => cursor && onCaret(cursor) })}
      />
    </div>
  )
}
