// Places for buttons of other subjects, filled by those when their modules load. An empty place draws
// nothing.

import type { ComponentType } from 'react'
import { ExplainMenuItem } from './explain-menu-item'
import type { monaco } from './monaco'

export interface EditorSlots {
  readonly ExplainMenuItem: ComponentType // at the end of the run menu
  AskAiButton?: ComponentType // beside Beautify
  /** Repairs what the migration linter marks at the caret. */
  fixAtCaret?: (editor: monaco.editor.ICodeEditor) => EditorFix | undefined
  /** What the ask-AI keys do with the selection, or with the whole text when nothing is selected. */
  askAi?: (sql: string) => void
}

export interface EditorFix {
  readonly label: string
  apply(): void
}

export const editorSlots: EditorSlots = { ExplainMenuItem }
