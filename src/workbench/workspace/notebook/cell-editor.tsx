import { useMemo, type KeyboardEvent } from 'react'
import type { StoredCell } from '../../store/notebook/notebook-draft'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { fieldLook } from '../../ui/field-look'
import { colouredSql } from './coloured-sql'

export interface CellEditorProps {
  label: string
  kind: StoredCell['kind']
  text: string
  autoFocus: boolean
  onChange: (text: string) => void
  onRun?: () => void
}

const placeholders = {
  sql: 'SELECT 1;',
  md: '# Heading\n\nMarkdown: **bold**, *italic*, `code`, lists, links.',
}

/**
 * A plain text field over the same text in colours, which gives the field its height. A notebook has too many
 * cells to give each one a full editor.
 */
export function CellEditor({ label, kind, text, autoFocus, onChange, onRun }: CellEditorProps) {
  const isSql = kind === 'sql'
  const engine = useSession((session) => session.activeConfig?.engine)
  const pieces = useMemo(() => (isSql ? colouredSql(text, engine) : []), [isSql, text, engine])

  function runWithKeys(event: KeyboardEvent) {
    if (!onRun || event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    onRun()
  }

  return (
    <div
      className={cn(
        fieldLook,
        'max-h-94 overflow-y-auto has-focus-visible:shadow-focus has-focus-visible:inset-ring-transparent',
      )}
    >
      <div className="relative">
        <pre aria-hidden className={cn(textLook, isSql ? 'font-mono' : 'font-sans')}>
          {isSql
            ? pieces.map((piece, index) => (
                <span key={index} className={piece.colour}>
                  {piece.text}
                </span>
              ))
            : text}
          {'\n '}
        </pre>
        <textarea
          aria-label={label}
          autoFocus={autoFocus}
          spellCheck={!isSql}
          value={text}
          placeholder={placeholders[kind]}
          onChange={({ target }) => onChange(target.value)}
          onKeyDown={runWithKeys}
          className={cn(
            textLook,
            'absolute inset-0 resize-none overflow-hidden bg-transparent text-transparent caret-fg outline-none placeholder:text-fg-3',
            isSql ? 'font-mono' : 'font-sans',
          )}
        />
      </div>
    </div>
  )
}

/** The field and the coloured text below it share these classes, so that each letter covers its own copy. */
const textLook =
  'min-h-17 w-full px-2.5 py-1.75 text-13/4.5 wrap-anywhere whitespace-pre-wrap [tab-size:4]'
