import { createContext, use, type KeyboardEvent } from 'react'
import { cn } from '../ui/cn'
import { lazyNamed } from '../ui/lazy-named'
import type { OsCaret } from './caret-text'
import { isRunShortcut } from './is-run-shortcut'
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

const ShownEditor = createContext<OsCodeEditorProps | null>(null)

const MonacoOsEditor = lazyNamed(
  () => import('./monaco-os-editor'),
  'MonacoOsEditor',
  <PlainEditor />,
)

/** An editor for query DSL or OpenSearch SQL. */
export function OsCodeEditor(props: OsCodeEditorProps) {
  return (
    <div className={cn('min-h-0 bg-background', props.className)}>
      <ShownEditor value={props}>
        <MonacoOsEditor {...props} />
      </ShownEditor>
    </div>
  )
}

/** A plain field that takes the typing until the code editor has been loaded. */
function PlainEditor() {
  const { value, onChange, ariaLabel, onRun, readOnly = false } = use(ShownEditor)!

  function runWithKeys(event: KeyboardEvent) {
    if (!onRun || !isRunShortcut(event)) return
    event.preventDefault()
    event.stopPropagation()
    onRun()
  }

  return (
    <textarea
      value={value}
      onChange={(event) => onChange?.(event.target.value)}
      onKeyDown={runWithKeys}
      readOnly={readOnly}
      aria-label={ariaLabel}
      spellCheck={false}
      wrap="off"
      className="block size-full resize-none py-2 pl-14 font-mono text-13/5 outline-none"
    />
  )
}
