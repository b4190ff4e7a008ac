// Edits a whole value as text. Line breaks and the digits of long numbers stay as they are stored.

import { Pencil } from 'lucide-react'
import { useState, type FormEvent } from 'react'
import { prettyJson } from '../../../../shared/json-text'
import { SqlCodeEditor } from '../../../editor/sql-code-editor'
import { parseJson } from '../../../grid/cells/json-fault'
import { keepLineBreaks, withPlainBreaks } from '../../../grid/cells/keep-line-breaks'
import { Button } from '../../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../ui/dialog'
import { FieldError } from '../../../ui/field-error'
import { Pill } from '../../../ui/pill'
import { SentFields } from '../../../ui/sent-fields'
import { Spinner } from '../../../ui/spinner'
import { useDiscardQuestion } from '../../../ui/use-discard-question'
import { useSending, type Sending } from '../../use-sending'
import { LongEntryField } from './entry-field'

export interface TextEditDialogProps {
  title: string
  description: string
  /**
   * May be laid out differently from `stored`, as an indented JSON document is. Whether the text
   * has changed is judged by this one.
   */
  initial: string
  stored: string // as the server has it
  isMasked: boolean // it cannot be opened then; one that is open stays
  isJson?: boolean // only a valid document can be saved
  /**
   * `was` is the stored text from the moment the dialog opened, even if the value has been read
   * again since.
   */
  onSubmit: (text: string, was: string) => Promise<unknown>
}

/**
 * Compared with the text that the dialog opened with, so the kind of editor does not switch while
 * one types. Exactly 100,000 characters still get the plain field.
 */
const LONG_TEXT = 100_000 // characters
const MASKED = 'This value is masked in presentation mode. Reveal it, then edit it.'

/**
 * Owns the typed text and the sending, and leaves the form to TextForm. The text is kept up here
 * because closing the dialog must know whether there is something to discard.
 */
export function TextEditDialog(props: TextEditDialogProps) {
  const { title, description, isMasked, ...editing } = props
  const [isOpen, setOpen] = useState(false)
  // The value may be read again while the dialog is open; what is typed starts from the one it opened with.
  const [{ initial, stored }, setOpened] = useState({ initial: '', stored: '' })
  const [text, setText] = useState('')
  const sending = useSending()
  const isChanged = text !== initial
  const [askFirst, question] = useDiscardQuestion(isChanged && 'what you changed')

  // Takes a snapshot of the props and starts the text from it. The error of an earlier attempt has
  // to go, as `sending` outlives the closed dialog and would show it beside the new text.
  function open() {
    setOpened(editing)
    setText(editing.initial)
    sending.clearError()
    setOpen(true)
  }

  // For TextForm, `initial` and `stored` from the snapshot must follow {...editing}, which carries
  // the current props of the same names. In the other order, a value read again would change both
  // what counts as unchanged and what is sent as `was`.
  return (
    <>
      <EditPill title={isMasked ? MASKED : title} disabled={isMasked} onClick={open} />
      <Dialog open={isOpen} onOpenChange={() => sending.isBusy || askFirst(() => setOpen(false))}>
        <DialogContent className="max-w-180" hideClose={sending.isBusy} isChanged={isChanged}>
          <DialogHeader>
            <DialogTitle>{title}</DialogTitle>
            <DialogDescription>{description}</DialogDescription>
          </DialogHeader>
          <TextForm
            {...editing}
            initial={initial}
            stored={stored}
            text={text}
            setText={setText}
            sending={sending}
            close={() => setOpen(false)}
          />
          {question}
        </DialogContent>
      </Dialog>
    </>
  )
}

/** The button that opens an editor. In a narrow window only its icon is left. */
export function EditPill({
  title,
  disabled,
  onClick,
}: {
  /**
   * Also tells why the button is disabled, where it is.
   */
  title: string
  disabled?: boolean
  onClick?: () => void
}) {
  // The visible label is taken out entirely in a narrow window, so the aria-label has to name the
  // button.
  return (
    <Pill
      aria-label="Edit value…"
      title={title}
      disabled={disabled}
      onClick={onClick}
      className="@max-[560px]/key:px-1.25"
    >
      <Pencil /> <span className="@max-[560px]/key:hidden">Edit value…</span>
    </Pill>
  )
}

/** Edits a long text in the code editor. A browser's field lays out the whole text at each key, which takes seconds. */
function LongTextArea({ text, setText }: Pick<TextFormProps, 'text' | 'setText'>) {
  // Set once when the editor mounts; a value computed at each render would change the nonce with
  // every key.
  const [openedAt] = useState(() => Date.now())
  // The editor is given the text with plain breaks, so what comes back passes through
  // keepLineBreaks together with the text before the change. Storing `typed` directly would lose
  // the breaks as they were stored.
  return (
    <div className="h-66 overflow-hidden rounded-sm border border-line-strong">
      <SqlCodeEditor
        ariaLabel="Value"
        languageId="plaintext"
        isDocument
        hasLongLines
        value={withPlainBreaks(text)}
        onChange={(typed) => setText(keepLineBreaks(text, typed))}
        focusNonce={openedAt}
      />
    </div>
  )
}

interface TextFormProps extends Omit<TextEditDialogProps, 'title' | 'description' | 'isMasked'> {
  text: string
  setText: (text: string) => void
  sending: Sending
  close: () => void
}

/**
 * Checks, formats, resets and saves the text, but keeps no state itself: each change goes up
 * through setText and comes back as `text`.
 */
function TextForm(props: TextFormProps) {
  const { initial, stored, isJson = false, onSubmit, text, setText, close } = props
  const { isBusy, error, send } = props.sending
  // Text that is not required to be JSON is parsed only when it begins like an object or an array,
  // after any white space. So 'hello' gets no remark, while '[draft' in a plain string shows a
  // fault and can still be saved, since only isJson turns a fault into a refusal.
  const check = isJson || /^\s*[[{]/.test(text) ? parseJson(text) : undefined
  const isUnchanged = text === initial
  const isRefused = isJson && check?.ok === false

  // Formatting counts as a change too, if its result differs from the text at opening.
  const canSave = !isBusy && !isUnchanged && !isRefused

  async function save(event: FormEvent) {
    event.preventDefault()
    // Ctrl+Enter submits without the Save button, so the same condition is tested again. The
    // dialog closes only after a successful sending; otherwise the typed text stays.
    if (canSave && (await send(() => onSubmit(text, stored)))) close()
  }

  return (
    <form onSubmit={(event) => void save(event)} className="contents">
      <SentFields isSent={isBusy}>
        {initial.length > LONG_TEXT ? (
          <LongTextArea text={text} setText={setText} />
        ) : (
          <LongEntryField
            aria-label="Value"
            aria-invalid={isRefused}
            rows={14}
            value={text}
            onValue={setText}
            className="resize-y"
          />
        )}
        <div className="-mt-2 flex min-h-5 items-baseline gap-3 text-12 text-fg-2">
          {check?.ok === false && (
            <span className={isRefused ? 'text-danger-text' : undefined}>JSON: {check.error}</span>
          )}
          {check?.ok && (
            <>
              Valid JSON
              <Button
                type="button"
                variant="link"
                className="text-12"
                onClick={() => setText(prettyJson(text) ?? text)}
              >
                Format
              </Button>
            </>
          )}
        </div>
      </SentFields>
      {error !== null && <FieldError>{error}</FieldError>}
      <DialogFooter>
        <Button
          type="button"
          variant="ghost"
          disabled={isBusy || isUnchanged}
          onClick={() => setText(initial)}
          className="sm:mr-auto"
        >
          Reset
        </Button>
        <Button type="button" disabled={isBusy} onClick={close}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={!canSave}>
          {isBusy && <Spinner />} Save
        </Button>
      </DialogFooter>
    </form>
  )
}
