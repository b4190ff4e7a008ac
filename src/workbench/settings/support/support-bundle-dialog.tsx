/*
 * Shows the files of a support bundle for reading before the user saves them as a zip. The dialog,
 * the file list and the file contents share no props: each reads the useSupportBundle store, so
 * selecting a file in the list changes the text beside it. The store also says whether work is
 * under way, and while it is, the redaction checkbox and the save button are disabled. Since
 * disabling a control can lose the focus, the dialog remembers the last focused one and returns to
 * it afterwards.
 */
import { Check, FileText } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { counted } from '../../../shared/plural'
import { formatBytes } from '../../base/format-bytes'
import { useSupportBundle } from '../../store/support/use-support-bundle'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { cn } from '../../ui/cn'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { takeIdleFocus } from '../../ui/focus-work'
import { ChoiceLabel } from '../../ui/label'
import { Spinner } from '../../ui/spinner'

/** All that a support bundle would hold, to be read before anything is written. */
export function SupportBundleDialog() {
  const bundle = useSupportBundle()
  const { open, loading, saving, preview, savedPath, error } = bundle
  // Collecting and saving both lock the controls, so that neither the redaction choice nor a
  // second save can come in between.
  const isBusy = loading || saving
  // The control that started the work is disabled meanwhile, so nothing has the focus, or only the dialog itself.
  const lastFocused = useRef<HTMLElement>(null)
  // The dialog's own element, needed to tell focus on the dialog itself from focus on a control
  // inside it.
  const panel = useRef<HTMLDivElement>(null)
  // Runs when work starts and when it ends, and acts only at the end, once the controls are
  // enabled again. It also runs after the first render, when no control has been remembered yet.
  useEffect(() => {
    if (isBusy) return
    // Takes the focus off the dialog first, so that takeIdleFocus finds the same state in both
    // cases: no element holds it.
    if (document.activeElement === panel.current) panel.current?.blur()
    takeIdleFocus(lastFocused.current)
  }, [isBusy])
  // Only closing is passed on to the store; opening is decided by the store's `open`.
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && bundle.close()}>
      <DialogContent
        ref={panel}
        className="flex max-w-224 flex-col gap-3.5"
        onFocus={({ target }) => {
          // React's focus events bubble, so this hears every control inside. The dialog itself is
          // left out, as it would otherwise overwrite the control that the focus should return to.
          if (target !== panel.current) lastFocused.current = target
        }}
      >
        <DialogHeader>
          <DialogTitle>Create support bundle</DialogTitle>
          <DialogDescription>
            This is everything the bundle contains. Look through it before you save: nothing is
            uploaded, and you decide who gets the file. It never holds query results, SQL you wrote
            or ran, row data, passwords, keys or tokens.
          </DialogDescription>
        </DialogHeader>
        <ChoiceLabel>
          <Checkbox
            checked={bundle.redactHostsAndUsers}
            disabled={isBusy}
            onCheckedChange={(checked) => bundle.setRedact(checked === true)}
          />
          Also hide host names and user names
          <span className="text-fg-2">(replaced with host-1, user-1, …)</span>
        </ChoiceLabel>
        <div className="-mx-5 flex h-[min(420px,50vh)] min-h-0 border-y border-line">
          <FileList />
          <FileContents />
        </div>
        <p role="status" className="-my-2 min-h-4.5 truncate text-12 text-fg-2 select-text">
          {error !== null && <span className="text-danger-text">{error}</span>}
          {savedPath !== null && (
            <span className="flex items-center gap-1.5">
              <Check className="text-success-text" /> Saved to {savedPath}
            </span>
          )}
        </p>
        <footer className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate text-12 text-fg-2 tabular-nums">
            {preview &&
              `${counted(preview.files.length, 'file')} · ${formatBytes(preview.totalBytes)} before zipping`}
          </span>
          <Button type="button" onClick={bundle.close}>
            {savedPath === null ? 'Cancel' : 'Close'}
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={!preview || isBusy}
            onClick={() => void bundle.save()}
          >
            {saving && <Spinner />} Save as zip…
          </Button>
        </footer>
      </DialogContent>
    </Dialog>
  )
}

/**
 * The "Collecting…" line appears only while there is no preview. If one is still held during
 * another collection, its list stays up.
 */
function FileList() {
  const { preview, selected, loading, select } = useSupportBundle()
  // A row that is not selected gets undefined and not false: React would write false out as an
  // attribute, and the aria-[current] style matches any row that has the attribute.
  return (
    <nav
      aria-label="Files in the bundle"
      className="w-68 shrink-0 overflow-y-auto border-r border-line p-1.5"
    >
      {loading && !preview && (
        <p className="flex items-center gap-2 p-2 text-fg-2">
          <Spinner /> Collecting…
        </p>
      )}
      {preview?.files.map(({ name, description, bytes }) => (
        <button
          key={name}
          type="button"
          aria-current={name === selected || undefined}
          onClick={() => select(name)}
          className="flex w-full gap-2 rounded-sm px-2 py-1.5 text-left outline-none hover:bg-hover focus-visible:shadow-focus aria-[current]:bg-selection"
        >
          <FileText className="mt-0.5 text-fg-2" />
          <span className="min-w-0">
            <span className="block truncate">{name}</span>
            <span className="block text-12/4 text-fg-2">
              {formatBytes(bytes)} · {description}
            </span>
          </span>
        </button>
      ))}
    </nav>
  )
}

function FileContents() {
  const { preview, selected, loading } = useSupportBundle()
  // The name is the identity of a file, here and as the key in the list, so names must not repeat.
  // Nothing is found without a preview, or when the selected name is not in it.
  const file = preview?.files.find(({ name }) => name === selected)
  if (!file) {
    return <p className="flex-1 p-4 text-fg-2">{loading ? 'Collecting…' : 'No files.'}</p>
  }
  // Read-only but not disabled, so the text can still be focused, scrolled and copied. While a new
  // collection runs, the old text stays, dimmed. A file without text shows "(empty)".
  return (
    <textarea
      readOnly
      spellCheck={false}
      aria-label={`Contents of ${file.name}`}
      value={file.text || '(empty)'}
      className={cn(
        'min-w-0 flex-1 resize-none bg-background p-3 font-mono text-12/4.5 outline-none focus-visible:shadow-[inset_0_0_0_1px_var(--accent)]',
        loading && 'opacity-60',
      )}
    />
  )
}
