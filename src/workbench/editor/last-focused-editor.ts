// The editor that last had the focus: where a snippet goes, and what the editor's menu acts on. This file
// does not load the editor's library, so anyone may ask.

import type { monaco } from './monaco'

type CodeEditor = monaco.editor.ICodeEditor

let lastFocused: CodeEditor | undefined

export function rememberFocusedEditor(editor: CodeEditor): void {
  lastFocused = editor
}

/** Undefined once it is no longer shown. */
export function lastFocusedEditor(): CodeEditor | undefined {
  return lastFocused?.getDomNode()?.isConnected ? lastFocused : undefined
}

interface SnippetController extends monaco.editor.IEditorContribution {
  insert(body: string): void
}

/** Puts the snippet at the caret, with its places to fill in. False when no editor can take it. */
export function insertSnippetIntoEditor(body: string): boolean {
  const editor = lastFocusedEditor()
  const isReadOnly = editor?.getRawOptions().readOnly ?? false
  const controller = editor?.getContribution<SnippetController>('snippetController2')
  if (!editor || !controller || isReadOnly) return false
  editor.focus()
  controller.insert(body)
  return true
}
