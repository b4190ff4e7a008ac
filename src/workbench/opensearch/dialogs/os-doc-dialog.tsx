// One document of an index: to read it and, where writing is allowed, to create, replace or delete it.

import { Save, Trash2 } from 'lucide-react'
import { useEffect, useState } from 'react'
import { isRecord } from '../../../shared/is-record'
import { confirmOsWrite, useOsWriteAccess } from '../../store/opensearch/os-write-access'
import { useOsStore, type OsDocTarget } from '../../store/opensearch/use-os-store'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog'
import { Field } from '../../ui/field'
import { Input } from '../../ui/input'
import { Loading } from '../../ui/loading'
import { deleteDocument } from '../documents/delete-document'
import { errMessage } from '../err-message'
import { OsCodeEditor } from '../os-code-editor'
import { keepingText } from './keeping-text'
import {
  createDocument,
  readDocument,
  replaceDocument,
  type StoredDocument,
} from './document-requests'

const NEW_DOCUMENT = '{\n  \n}\n'

export function OsDocDialog() {
  const target = useOsStore((store) => store.doc)
  return (
    target && <DocumentDialog key={JSON.stringify([target.index, target.id])} target={target} />
  )
}

function DocumentDialog({ target }: { target: OsDocTarget }) {
  const { index, id } = target
  const { canWrite, reason } = useOsWriteAccess()
  const [stored, setStored] = useState<StoredDocument | null>(null)
  const [text, setText] = useState(id === null ? NEW_DOCUMENT : '')
  const [typedId, setTypedId] = useState('')
  const [isLoading, setLoading] = useState(id !== null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)

  useEffect(() => {
    if (id === null) return
    let isShown = true
    readDocument(index, id)
      .then((found) => {
        if (!isShown) return
        setStored(found)
        setText(found.text)
      })
      .catch((failure: unknown) => isShown && setError(errMessage(failure)))
      .finally(() => isShown && setLoading(false))
    return () => void (isShown = false)
  }, [index, id])

  const isNew = id === null
  const isChanged = isNew ? text !== NEW_DOCUMENT || typedId !== '' : stored?.text !== text
  const jsonError = isNew || stored ? documentError(text) : null
  const canSave =
    canWrite &&
    !isBusy &&
    !isLoading &&
    jsonError === null &&
    (isNew || (stored !== null && isChanged))
  const close = () => isBusy || useOsStore.getState().openDoc(null)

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
      void change(question, () => createDocument(index, typedId.trim(), text))
    } else if (stored) {
      const question = {
        title: 'Save document?',
        description: `Document ${id} in ${index} will be replaced.`,
        confirmLabel: 'Save',
      }
      void change(question, () => replaceDocument(index, id, stored, text))
    }
  }

  function remove() {
    if (isNew) return
    const question = {
      title: 'Delete document?',
      description: `Document ${id} will be permanently removed from ${index}.`,
      confirmLabel: 'Delete document',
      destructive: true,
    }
    void change(question, () => deleteDocument(index, id))
  }

  return (
    <Dialog open onOpenChange={close}>
      <DialogContent
        className="flex h-160 max-w-180 flex-col gap-3 overflow-hidden"
        {...keepingText(canWrite && isChanged && (isNew || stored !== null))}
      >
        <header className="flex flex-col gap-1 pr-7">
          <DialogTitle>
            {isNew ? 'New document' : canWrite ? 'Edit document' : 'Document'}
          </DialogTitle>
          <DialogDescription className="truncate font-mono text-12 select-text">
            {index}
            {!isNew && ` / ${id}`}
            {stored?.seqNo != null &&
              ` · seq_no ${stored.seqNo} · primary_term ${stored.primaryTerm}`}
          </DialogDescription>
        </header>
        {isNew && (
          <Field label="Document id">
            {(control) => (
              <Input
                {...control}
                value={typedId}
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
        {isLoading ? (
          <Loading>Loading document…</Loading>
        ) : (
          <OsCodeEditor
            className="-mx-5 flex-1 border-y border-line"
            language="json"
            fields={null}
            ariaLabel="Document JSON"
            value={text}
            onChange={setText}
            readOnly={!canWrite || isBusy || (!isNew && !stored)}
            onRun={save}
          />
        )}
        {stored?.hasSource === false && (
          <p className="text-12 text-warning-text">
            The index keeps no source of this document. Saving replaces all of its fields.
          </p>
        )}
        {(error ?? jsonError) !== null && (
          <CodeBlock
            role="alert"
            className="max-h-24 shrink-0 overflow-y-auto bg-box-danger text-danger-text"
          >
            {error ?? jsonError}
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
      </DialogContent>
    </Dialog>
  )
}

function documentError(text: string): string | null {
  try {
    return isRecord(JSON.parse(text)) ? null : 'A document must be a JSON object'
  } catch (failure) {
    return errMessage(failure)
  }
}
