/*
 * Asks for a name, a folder and a description, then saves a tab to the workspace under them. The
 * name starts from the tab's title, and the folders already in use are offered as suggestions,
 * though a new one can be typed. Submitting trims the values, closes the dialog and only then
 * starts the save.
 */
import { useState, type FormEvent } from 'react'
import { useSession } from '../../store/use-session'
import { ask, useWorkspace } from '../../store/workspace/use-workspace'
import { saveTabToWorkspace } from '../../store/workspace/workspace-queries'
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
import { Input } from '../../ui/input'

/**
 * Ties the folder field to its datalist, so both have to use the same id.
 */
const LIST_ID = 'workspace-folders'

export function SaveQueryDialog({ tabId }: { tabId: string }) {
  const snapshot = useWorkspace((workspace) => workspace.snapshot)
  // Runs only on the first render, so a later change of the tab's title does not overwrite what
  // was typed. The title `Query` gives an empty field, as does a tab that is not found; `Churn` is
  // kept.
  const [name, setName] = useState(() => {
    const title = useSession.getState().tabs.find(({ id }) => id === tabId)?.title ?? ''
    return title === 'Query' ? '' : title
  })
  const [folder, setFolder] = useState('')
  const [description, setDescription] = useState('')
  // For `reports/a.sql`, `reports/b.sql` and `c.sql` this holds just `reports`: the set drops the
  // repeat and the filter drops the empty folder of `c.sql`. Without a snapshot the set is empty.
  const folders = new Set(snapshot?.queries.map(({ path }) => folderOf(path)).filter(Boolean))

  function save(event: FormEvent) {
    event.preventDefault()
    if (name.trim() === '') return
    // Comes before the save because the store holds one question at a time. Clearing it afterwards
    // could remove a question raised by the save.
    ask(null)
    // A blank description is left out of the object altogether, while a blank folder is passed as
    // an empty string.
    void saveTabToWorkspace(tabId, {
      name: name.trim(),
      folder: folder.trim(),
      ...(description.trim() && { description: description.trim() }),
    })
  }

  return (
    <Dialog open onOpenChange={() => ask(null)}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>Save to workspace</DialogTitle>
          <DialogDescription>
            Writes a plain .sql file under {snapshot?.name}/.ketrel/queries/ that you can commit.
          </DialogDescription>
        </DialogHeader>
        <form onSubmit={save} className="flex flex-col gap-3">
          <Field label="Name">
            {(control) => (
              <Input
                {...control}
                value={name}
                maxLength={200}
                autoComplete="off"
                onChange={({ target }) => setName(target.value)}
              />
            )}
          </Field>
          <Field label="Folder (optional)">
            {(control) => (
              <Input
                {...control}
                value={folder}
                maxLength={300}
                list={LIST_ID}
                autoComplete="off"
                placeholder="reports/monthly"
                onChange={({ target }) => setFolder(target.value)}
              />
            )}
          </Field>
          <datalist id={LIST_ID}>
            {[...folders].map((path) => (
              <option key={path} value={path} />
            ))}
          </datalist>
          <Field label="Description (optional)">
            {(control) => (
              <Input
                {...control}
                value={description}
                maxLength={2_000}
                autoComplete="off"
                onChange={({ target }) => setDescription(target.value)}
              />
            )}
          </Field>
          <DialogFooter className="mt-1">
            <Button type="button" onClick={() => ask(null)}>
              Cancel
            </Button>
            <Button type="submit" variant="primary" disabled={name.trim() === ''}>
              Save
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

function folderOf(path: string): string {
  // Without a slash lastIndexOf gives -1, which Math.max turns into 0, so `c.sql` yields an empty
  // folder. A plain slice to -1 would yield `c.sq`.
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}
