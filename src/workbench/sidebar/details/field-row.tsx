/*
 * Shows one field of the inspected row and lets the user reveal, copy or change it. Editing first
 * reads the exact value, then opens the editor with it; a saved value goes to the staging function
 * together with the row as it was when editing began. The editor's state carries the id of its
 * row, so that a step to another row closes it. Masking decides what is shown and copied, and a
 * hidden field cannot be edited.
 */
import { Eye, Pencil } from 'lucide-react'
import { useState } from 'react'
import type { Row } from '../../../shared/results/query-result'
import { prettyJson } from '../../../shared/json-text'
import { isJsonDocument } from '../../../shared/results/is-json-document'
import { watchHand } from '../../base/hand-rests'
import { formatCell } from '../../grid/cell-display'
import type { CellType } from '../../grid/cells/cell-type'
import { ROW_DELETED, showNotStaged } from '../../grid/cells/grid-messages'
import { copyValue } from '../../grid/copied-cells'
import { CopyButton } from '../../ui/copy-button'
import { errorText } from '../../../shared/errors/error-text'
import { cn } from '../../ui/cn'
import { FieldError } from '../../ui/field-error'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import type { DetailsRow } from './details-row'
import { FieldEditor } from './field-editor'
import type { DetailsMasking } from './use-details-masking'
import type { RowEditing } from './use-row-editing'

/** The row's id keeps what is typed for one row from getting into the next. */
type Editor = { rowId: string } & EditorState

/**
 * Goes from closed through reading to open or failed, and from open back to closed. A failed read
 * leaves the edit button in place, so the user can try again.
 */
type EditorState =
  | { state: 'closed'; hadFocus?: boolean }
  | { state: 'reading' } // loads the exact text that the user will change
  | { state: 'failed'; message: string }
  | { state: 'open'; type: CellType; initial: string | null; takesFocus: boolean; seen: Row }

export interface FieldRowProps {
  row: DetailsRow
  col: number
  isSelected: boolean
  masking: DetailsMasking
  /**
   * Undefined when the row cannot be changed; there is no edit button then.
   */
  editing: RowEditing | undefined
}

export function FieldRow({ row, col, isSelected, masking, editing }: FieldRowProps) {
  const { name = '', dataTypeName = '' } = row.columns[col] ?? {}
  const [editor, setAnyEditor] = useState<Editor>({ rowId: row.id, state: 'closed' })
  // Ties each state to the row of the render that made it. A read that ends after a step to
  // another row still sets the old id, and the next line closes that editor instead of opening it
  // on the wrong row.
  const setEditor = (next: EditorState) => setAnyEditor({ rowId: row.id, ...next })
  if (editor.rowId !== row.id && editor.state !== 'closed') setEditor({ state: 'closed' })
  const isHidden = masking.isHidden(col)
  // A closed state outlives the step to another row, so the id is compared as well. Otherwise the
  // edit button of the next row could take the focus.
  const takesFocusBack = editor.state === 'closed' && editor.hadFocus && editor.rowId === row.id
  const text = row.texts[col]
  // When the time of a revealed field is over, the type becomes undefined and the editor is
  // removed; its cleanup then stages what was typed.
  const type = isHidden ? undefined : editing?.typeOf(col)
  // It stays open when others have deleted the row, or the next letters would go elsewhere.
  const isOpen = editor.state === 'open' && !isHidden && (type !== undefined || !row.stored)

  async function edit() {
    // Kept from the start of the edit and handed on with the value, even if the table has been
    // read again meanwhile.
    const seen = row.stored?.row
    if (!editing || !type || !seen) return
    setEditor({ state: 'reading' })
    // Started before the read and asked after it, so that it covers the wait. The answer decides
    // whether the editor takes the focus.
    const handRests = watchHand()
    try {
      // A missing value is edited as NULL.
      const initial = (await editing.read(col)) ?? null
      setEditor({ state: 'open', type, initial, takesFocus: handRests(), seen })
    } catch (error) {
      setEditor({ state: 'failed', message: errorText(error) })
    }
  }

  // The editor can outlast the row it belongs to. With no way to stage left, the typed value goes
  // into the message instead of being dropped. What the staging throws is caught by the editor,
  // which shows the reason and stays open.
  function save(value: string | null, seen: Row) {
    if (editing) editing.stage(col, value, seen)
    else showNotStaged(row.tabId, ROW_DELETED, value)
  }

  return (
    <section
      aria-label={name}
      aria-current={isSelected || undefined}
      className="group relative scroll-my-2 rounded-sm px-2 pt-1.25 pb-1.5 [contain-intrinsic-size:auto_48px] [content-visibility:auto] aria-[current]:bg-selection"
    >
      <h2 className="flex h-4.5 items-baseline gap-1.5 pr-12 text-12">
        <span title={name} className="min-w-0 truncate font-semibold">
          {name || '?column?'}
        </span>
        <span
          title={dataTypeName}
          className="max-w-1/2 shrink-0 truncate font-mono text-11 text-fg-3"
        >
          {dataTypeName}
        </span>
        {row.staged.has(name) && (
          <span className="text-11 font-medium text-warning-text">edited</span>
        )}
      </h2>
      <div className="absolute top-1 right-1 flex">
        {isHidden && text && (
          <IconButton
            variant="plain"
            label={`Reveal ${name}`}
            title="Reveal for 10 seconds"
            onClick={() => masking.reveal(col)}
            className="size-5"
          >
            <Eye className="size-3" />
          </IconButton>
        )}
        {type && !isOpen && (
          <IconButton
            variant="plain"
            label={`Edit ${name}`}
            title="Edit value"
            autoFocus={takesFocusBack}
            onClick={() => void edit()}
            className={shownOnHover}
          >
            {editor.state === 'reading' ? <Spinner /> : <Pencil />}
          </IconButton>
        )}
        <CopyButton
          text={copiedText(row, col, masking)}
          copy={copyValue}
          label={`Copy ${name}`}
          title="Copy value"
          copied="Copied!"
          className={shownOnHover}
        />
      </div>
      {isOpen ? (
        <FieldEditor
          key={row.id}
          name={name}
          type={editor.type}
          initial={editor.initial}
          takesFocus={editor.takesFocus}
          onSave={(value) => save(value, editor.seen)}
          onLost={(typed, why) => showNotStaged(row.tabId, why, typed)}
          onDone={(hadFocus) => setEditor({ state: 'closed', hadFocus })}
        />
      ) : (
        <FieldText text={masking.show(col, text)} isNew={row.isNew} />
      )}
      {editor.state === 'failed' && <FieldError>{editor.message}</FieldError>}
    </section>
  )
}

/**
 * Hidden by opacity and not removed, so the buttons can still be reached with the Tab key and
 * appear when focused.
 */
const shownOnHover =
  'size-5 opacity-0 group-hover:opacity-100 focus-visible:opacity-100 [&_svg]:size-3'

/**
 * A longer text, or one with line breaks, gets a box that scrolls and does not wrap.
 */
const LONGEST_WRAPPED = 80
const LONGEST_SHOWN = 100_000 // what is longer would hold up every step through the rows

function FieldText({ text, isNew }: { text: string | null | undefined; isNew: boolean }) {
  if (text === null || text === undefined) {
    return <p className="mt-px font-mono text-12/4.5 text-null">{formatCell(text, isNew).text}</p>
  }
  if (text === '') return <p className="mt-px text-12/4.5 text-fg-2">(empty string)</p>
  // The limit is tested twice. Before indenting, it spares the parsing of a huge text; afterwards,
  // it catches what has grown. A document of 90,000 characters that becomes 130,000 is cut to
  // 100,000, and the note names 130,000; one of 150,000 is cut without being indented.
  const laidOut = text.length > LONGEST_SHOWN ? text : indented(text)
  const isCut = laidOut.length > LONGEST_SHOWN
  const shown = laidOut.slice(0, LONGEST_SHOWN)
  const isLong = shown.includes('\n') || shown.length > LONGEST_WRAPPED
  return (
    <>
      <pre
        className={cn(
          'mt-px font-mono text-12/4.5 select-text',
          isLong
            ? 'max-h-60 overflow-auto rounded-xs bg-control px-2 py-1.5 whitespace-pre'
            : 'wrap-anywhere whitespace-pre-wrap',
        )}
      >
        {shown}
      </pre>
      {isCut && (
        <p className="pt-0.5 text-11 text-fg-2">
          The first {LONGEST_SHOWN.toLocaleString()} of {laidOut.length.toLocaleString()}{' '}
          characters. Copy gives all.
        </p>
      )}
    </>
  )
}

function indented(text: string): string {
  // Only a text that begins like an object or array is tried. If it cannot be parsed, it stays as
  // it is.
  return /^\s*[[{]/.test(text) ? (prettyJson(text) ?? text) : text
}

/** The text of a field for the clipboard. Documents are indented, as they are in the panel. */
function copiedText({ columns, texts }: DetailsRow, col: number, masking: DetailsMasking): string {
  // Takes the text from the same masking call as the panel, but without the cut. NULL is copied as
  // an empty text.
  const text = masking.show(col, texts[col]) ?? ''
  const isDocument = isJsonDocument(columns[col]?.dataTypeName)
  // Goes by the column's type, not by the look of the text: [1,2] in a plain text column is
  // indented in the panel but copied exactly as stored.
  return isDocument && text.length <= LONGEST_SHOWN ? indented(text) : text
}
