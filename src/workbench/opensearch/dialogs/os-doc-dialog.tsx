// One document of an index: to read it and, where writing is allowed, to create, replace or delete it.

import { Eye, Save, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { flushSync } from 'react-dom'
import { isRecord } from '../../../shared/is-record'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useOsStore, type OsDocTarget } from '../../store/opensearch/use-os-store'
import { isRevealed, revealKey, useReveal } from '../../store/presentation/use-reveal'
import { useShownError } from '../../store/presentation/use-shown-error'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog'
import { Field } from '../../ui/field'
import { focusWork } from '../../ui/focus-work'
import { Input } from '../../ui/input'
import { Loading } from '../../ui/loading'
import { Notice } from '../../ui/notice'
import { useDiscardQuestion } from '../../ui/use-discard-question'
import { deleteDocument } from '../documents/delete-document'
import { useDocumentMasking } from '../documents/document-masking'
import type { KeptSource } from '../documents/kept-source'
import { errMessage } from '../err-message'
import { OsCodeEditor } from '../os-code-editor'
import {
  createDocument,
  readDocument,
  replaceDocument,
  type EarlierTry,
  type StoredDocument,
} from './document-requests'

const NEW_DOCUMENT = '{\n  \n}\n'

export function OsDocDialog() {
  const target = useOsStore((store) => store.doc)
  return target && <DocumentDialog key={documentKey(target)} target={target} />
}

function DocumentDialog({ target }: { target: OsDocTarget }) {
  const { index, hit } = target
  const { canWrite, reason } = useOsWriteAccess()
  const [stored, setStored] = useState<StoredDocument | null>(null)
  const [text, setText] = useState(hit === null ? NEW_DOCUMENT : '')
  const [typedId, setTypedId] = useState('')
  const [ownId] = useState(() => crypto.randomUUID())
  const [earlier, setEarlier] = useState<EarlierTry>()
  const [isLoading, setLoading] = useState(hit !== null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const shown = useShownError()

  useEffect(() => {
    if (hit === null) return
    let isShown = true
    readDocument(hit)
      .then((found) => {
        if (!isShown) return
        setStored(found)
        setText(found.text)
      })
      .catch((failure: unknown) => isShown && setError(errMessage(failure)))
      .finally(() => isShown && setLoading(false))
    return () => void (isShown = false)
  }, [hit])

  const isNew = hit === null
  const shownId = useDocumentMasking().field('_id', hit?.id) as string
  const masked = useMaskedText(target, stored?.text)
  const isChanged = isNew ? text !== NEW_DOCUMENT || typedId !== '' : stored?.text !== text
  const isPartial = stored?.kept.state === 'partial'
  const jsonError = isNew || stored ? documentError(text) : null
  const canSave =
    canWrite &&
    !isBusy &&
    !isLoading &&
    jsonError === null &&
    (isNew || (stored !== null && !isPartial && isChanged))
  // What the user has begun to change stays readable.
  const isHidden = masked !== undefined && !isChanged
  const close = () => isBusy || useOsStore.getState().openDoc(null)
  const isTyped = isChanged && (isNew || stored !== null) // also while the connection is lost
  const [askFirst, discardQuestion] = useDiscardQuestion(isTyped && 'what you typed')

  /** The dialog stays open, with the text in it, until the cluster has taken the change. */
  async function change(question: Parameters<typeof confirmOsWrite>[0], send: () => Promise<void>) {
    if (!(await confirmOsWrite(question))) return
    setBusy(true)
    setError(null)
    try {
      await send()
      if (useOsStore.getState().doc !== target) return // another connection has been opened
      target.onDone()
      useOsStore.getState().openDoc(null)
    } catch (failure) {
      setError(errMessage(failure))
    } finally {
      setBusy(false)
    }
  }

  function save() {
    if (!canSave) return
    if (isNew) {
      const question = {
        title: 'Create document?',
        description: `A new document will be indexed into ${index}.`,
        confirmLabel: 'Create',
      }
      const id = typedId.trim() || ownId
      void change(question, async () => {
        setEarlier({ id, text })
        await createDocument({ index, id }, text, { isOwnId: id === ownId, earlier })
      })
    } else if (stored) {
      const question = {
        title: 'Save document?',
        description: `Document ${shownId} in ${index} will be replaced.`,
        confirmLabel: 'Save',
      }
      void change(question, async () => {
        setEarlier({ id: hit.id, text })
        await replaceDocument(stored, text, { earlier })
      })
    }
  }

  function remove() {
    if (isNew) return
    const question = {
      title: 'Delete document?',
      description: `Document ${shownId} will be permanently removed from ${index}.`,
      confirmLabel: 'Delete document',
      destructive: true,
    }
    void change(question, () => deleteDocument(stored ?? hit))
  }

  return (
    <Dialog open onOpenChange={() => isBusy || askFirst(close)}>
      <DialogContent
        className="flex h-160 max-w-180 flex-col gap-3 overflow-hidden"
        isChanged={isTyped}
      >
        <header className="flex flex-col gap-1 pr-7">
          <DialogTitle>
            {isNew ? 'New document' : canWrite ? 'Edit document' : 'Document'}
          </DialogTitle>
          <DialogDescription className="truncate font-mono text-12 select-text">
            {index}
            {!isNew && ` / ${shownId}`}
            {stored?.seqNo !== undefined &&
              ` · seq_no ${stored.seqNo} · primary_term ${stored.primaryTerm}`}
          </DialogDescription>
        </header>
        {isNew && (
          <Field label="Document id">
            {(control) => (
              <Input
                {...control}
                value={typedId}
                readOnly={isBusy}
                onChange={(event) => setTypedId(event.target.value)}
                placeholder="auto-generated when empty"
                autoComplete="off"
                spellCheck={false}
                className="font-mono"
              />
            )}
          </Field>
        )}
        {reason !== null && <p className="text-12 text-fg-2">{reason}</p>}
        {isHidden && <MaskedNotice target={target} canEdit={canWrite} />}
        {isLoading ? (
          <Loading>Loading document…</Loading>
        ) : (
          <OsCodeEditor
            key={String(isHidden)} // or an undo would bring the masked text back, to be saved
            className="-mx-5 flex-1 border-y border-line"
            language="json"
            fields={null}
            ariaLabel="Document JSON"
            value={isHidden ? masked : text}
            {...(!isHidden && { onChange: setText })}
            readOnly={isHidden || !canWrite || isBusy || isPartial || (!isNew && !stored)}
            onRun={save}
          />
        )}
        {canWrite && stored && <KeptSourceNote kept={stored.kept} />}
        {(error ?? jsonError) !== null && (
          <CodeBlock
            role="alert"
            className="max-h-24 shrink-0 overflow-y-auto bg-box-danger text-danger-text"
          >
            {shown(error ?? jsonError)}
          </CodeBlock>
        )}
        <footer className="flex shrink-0 gap-2">
          {!isNew && (
            <Button
              type="button"
              variant="ghost"
              className="text-danger-text"
              disabled={isBusy || isLoading || !canWrite}
              title={reason ?? 'Delete this document'}
              onClick={remove}
            >
              <Trash2 /> Delete
            </Button>
          )}
          <Button type="button" className="ml-auto" disabled={isBusy} onClick={close}>
            {canWrite ? 'Cancel' : 'Close'}
          </Button>
          {canWrite && (
            <Button type="button" variant="primary" disabled={!canSave} onClick={save}>
              <Save /> {isBusy ? 'Saving…' : isNew ? 'Create' : 'Save'}
            </Button>
          )}
        </footer>
        {discardQuestion}
      </DialogContent>
    </Dialog>
  )
}

function documentKey({ index, hit }: OsDocTarget): string {
  return JSON.stringify([index, hit?.id, hit?.routing])
}

/** Says why a document can't be saved, or what saving it might remove. */
function KeptSourceNote({ kept }: { kept: KeptSource }) {
  if (kept.state === 'whole') return null
  return (
    <p className="text-12 text-warning-text">
      {kept.state === 'partial'
        ? `The index searches more of this document than it keeps, so it can’t be saved from here: that would remove ${kept.lost}. Send the whole document in the console.`
        : 'The mapping can’t be read. If the index leaves fields out of what it keeps, saving removes them.'}
    </p>
  )
}

/** Returns the masked text of the document; undefined when the user may see all of it. */
function useMaskedText(target: OsDocTarget, text = ''): string | undefined {
  const masking = useDocumentMasking()
  const masked = useMemo(() => masking.text(text), [masking, text])
  const key = revealKeyOf(target)
  const isShown = useReveal(({ revealed }) => isRevealed(revealed, key))
  useEffect(() => () => useReveal.getState().hide(key), [key])
  return masked === text || isShown ? undefined : masked
}

function MaskedNotice({ target, canEdit }: { target: OsDocTarget; canEdit: boolean }) {
  return (
    <Notice
      action={
        <Button
          type="button"
          size="xs"
          title="Reveal for 10 seconds"
          onClick={({ currentTarget }) => {
            const dialog = currentTarget.closest('[role="dialog"]')
            flushSync(() => useReveal.getState().reveal(revealKeyOf(target)))
            focusWork(dialog) // the button is gone
          }}
        >
          <Eye /> Reveal
        </Button>
      }
    >
      This document is masked in presentation mode.{canEdit && ' Reveal it, then edit it.'}
    </Notice>
  )
}

function revealKeyOf(target: OsDocTarget): string {
  return revealKey(`document ${documentKey(target)}`, 0, 0)
}

function documentError(text: string): string | null {
  try {
    return isRecord(JSON.parse(text)) ? null : 'A document must be a JSON object'
  } catch (failure) {
    return errMessage(failure)
  }
}
