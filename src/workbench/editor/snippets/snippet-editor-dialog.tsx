import { useState, type FormEvent } from 'react'
import { useSaving } from '../../store/use-saving'
import { useSession } from '../../store/use-session'
import { freshId } from '../../store/session/workbench-tab'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Field } from '../../ui/field'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'
import { Input } from '../../ui/input'
import { TextArea } from '../../ui/text-area'
import { useDiscardQuestion } from '../../ui/use-discard-question'
import { snippetTabStops, suggestPrefix } from './snippet'
import { prefixTaken, upsertSnippet, type SnippetDraft } from './snippet-list'
import { useSnippetEditor } from './use-snippet-editor'
import { validateSnippet } from './validate-snippet'

/** Mounted once for the window. */
export function SnippetEditorDialog() {
  const draft = useSnippetEditor((editor) => editor.draft)
  const close = useSnippetEditor((editor) => editor.close)
  const [shown, setShown] = useState({ draft, opening: 0 })
  if (draft && draft !== shown.draft) {
    setShown({ draft, opening: shown.opening + 1 }) // stays in view while the dialog fades
  }
  if (!shown.draft) return null
  return (
    <SnippetDialog
      key={shown.opening}
      open={draft !== null}
      initial={shown.draft}
      onClose={close}
    />
  )
}

function SnippetDialog({
  open,
  initial,
  onClose,
}: {
  open: boolean
  initial: SnippetDraft
  onClose: () => void
}) {
  const [draft, setDraft] = useState(initial)
  const [isPrefixTyped, setIsPrefixTyped] = useState(initial.prefix !== '')
  const [isTried, setIsTried] = useState(false)
  const [failure, saving] = useSaving()
  const snippets = useSession((session) => session.settings.snippets)
  const problem =
    validateSnippet(draft) ??
    (prefixTaken(snippets, draft.prefix, draft.id)
      ? 'Another of your snippets already uses this prefix'
      : null)
  const tabStops = snippetTabStops(draft.body)
  const change = (fields: Partial<SnippetDraft>) => setDraft({ ...draft, ...fields })
  const isChanged = draft !== initial
  const [askFirst, question] = useDiscardQuestion(isChanged && 'what you typed')

  async function save(event: FormEvent) {
    event.preventDefault()
    setIsTried(true)
    if (problem !== null) return
    const changed = upsertSnippet(snippets, draft, Date.now(), freshId)
    const notSaved = await saving(useSession.getState().updateSettings({ snippets: changed }))
    if (notSaved === null) onClose()
  }

  return (
    <Dialog open={open} onOpenChange={() => askFirst(onClose)}>
      <DialogContent className="max-w-140" isChanged={isChanged}>
        <DialogHeader>
          <DialogTitle>{initial.id ? 'Edit snippet' : 'New snippet'}</DialogTitle>
          <DialogDescription>
            Type the prefix in the editor and pick the snippet from the completions. Use{' '}
            <code>$1</code>, <code>{'${2:default}'}</code> for tab stops and <code>$0</code> for the
            final cursor.
          </DialogDescription>
        </DialogHeader>
        <form noValidate onSubmit={(event) => void save(event)} className="flex flex-col gap-3">
          <div className="flex gap-3">
            <Field label="Name" className="flex-1">
              {(control) => (
                <Input
                  {...control}
                  value={draft.name}
                  maxLength={120}
                  autoComplete="off"
                  onChange={({ target: { value: name } }) =>
                    change({ name, ...(!isPrefixTyped && { prefix: suggestPrefix(name) }) })
                  }
                />
              )}
            </Field>
            <Field label="Prefix" className="w-36">
              {(control) => (
                <Input
                  {...control}
                  className="font-mono"
                  value={draft.prefix}
                  autoComplete="off"
                  spellCheck={false}
                  onChange={({ target: { value: prefix } }) => {
                    setIsPrefixTyped(true)
                    change({ prefix })
                  }}
                />
              )}
            </Field>
          </div>
          <Field label="Description">
            {(control) => (
              <Input
                {...control}
                value={draft.description}
                placeholder="Shown next to the completion"
                maxLength={300}
                autoComplete="off"
                onChange={({ target }) => change({ description: target.value })}
              />
            )}
          </Field>
          <Field label="Body">
            {(control) => (
              <TextArea
                {...control}
                rows={9}
                value={draft.body}
                onChange={({ target }) => change({ body: target.value })}
              />
            )}
          </Field>
          {tabStops.length > 0 && (
            <Hint className="wrap-anywhere">
              Tab stops: {tabStops.map((stop) => `$${stop}`).join(' → ')}
            </Hint>
          )}
          <DialogFooter className="mt-1 items-center">
            {isTried && (problem ?? failure) && (
              <FieldError className="flex-1">{problem ?? failure}</FieldError>
            )}
            <Button type="button" onClick={onClose}>
              Cancel
            </Button>
            <Button type="submit" variant="primary">
              Save
            </Button>
          </DialogFooter>
        </form>
        {question}
      </DialogContent>
    </Dialog>
  )
}
