import { PlainEditor } from '../editor/plain-editor'
import { cn } from '../ui/cn'
import { lazyNamed } from '../ui/lazy-named'
import type { OsCaret } from './caret-text'
import type { OsEditorLanguage } from './os-completions'

export interface OsCodeEditorProps {
  value: string
  onChange?: (text: string) => void
  language: OsEditorLanguage
  ariaLabel: string
  onRun?: () => void
  onCaret?: (caret: OsCaret) => void
  /** Offered first: field paths, indexes, columns. Null for a text that is no query: nothing is offered. */
  fields?: readonly string[] | null
  readOnly?: boolean
  /** The tab that the text belongs to. With it, undo steps and caret outlive the view. */
  tabId?: string
  className?: string // gives it its height
}

const MonacoOsEditor = lazyNamed(() => import('./monaco-os-editor'), 'MonacoOsEditor', EarlyEditor)

/** An editor for query DSL or OpenSearch SQL. */
export function OsCodeEditor(props: OsCodeEditorProps) {
  return (
    <div className={cn('min-h-0 bg-background', props.className)}>
      <MonacoOsEditor {...props} />
    </div>
  )
}

function EarlyEditor({ onCaret: _countsOtherwise, ...editor }: OsCodeEditorProps) {
  return <PlainEditor {...editor} />
}
