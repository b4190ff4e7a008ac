/*
 * Lists the user's snippets and the built-in ones, and lets the user insert, edit, delete, import
 * and export them. What is drawn comes from the session's settings, and each change goes back
 * through `updateSettings`, where null means that it was saved. The helpers at the end read the
 * session when they run, not when the panel was drawn, so they work on the current list. The panel
 * itself keeps just what is unfolded and the status line, which import, export and delete share.
 */
import {
  ChevronDown,
  ChevronRight,
  Code,
  Download,
  Pencil,
  Plus,
  Trash2,
  Upload,
} from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { plural } from '../../../shared/plural'
import type { UserSnippetShape } from '../../../shared/settings/user-snippet'
import { pickTextFile, saveTextFile } from '../../base/text-files'
import { errorText } from '../../../shared/errors/error-text'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { sidebarRowClass } from '../../ui/sidebar-row-class'
import { BUILTIN_SNIPPETS } from './builtin-snippets'
import { importSnippets } from './import-snippets'
import { insertSnippet } from './insert-snippet'
import { previewBody, type Snippet } from './snippet'
import { removeSnippet } from './snippet-list'
import { exportSnippetsJson } from './snippets-file'
import { useSnippetEditor } from './use-snippet-editor'

const snippetFiles = {
  description: 'Snippets (JSON)',
  accept: { 'application/json': ['.json'] },
}

/** The user's snippets and the built-in ones. A search shows what it finds, open or not. */
export function SnippetsPanel({ filter }: { filter: string }) {
  const snippets = useSession((session) => session.settings.snippets)
  const [isOpen, setIsOpen] = useState(false)
  const [showsBuiltin, setShowsBuiltin] = useState(false)
  const [status, setStatus] = useState<ReactNode>('')
  // Blanks alone are no search. A search unfolds both groups without changing their stored state,
  // so they return to it when the filter is cleared.
  const isSearching = filter.trim() !== ''
  const found = snippets.filter((snippet) => matches(snippet, filter))
  const foundBuiltin = BUILTIN_SNIPPETS.filter((snippet) => matches(snippet, filter))

  /** Runs an import or export, and shows its result or its error below the heading. */
  function report(action: () => Promise<string | undefined>): void {
    // Undefined leaves the earlier status in place, while an empty text clears it. A rejected
    // action ends as a message here, so callers need not catch anything.
    action().then(
      (text) => text !== undefined && setStatus(text),
      (error: unknown) => setStatus(errorText(error)),
    )
  }

  /** Deletes the snippet at once, and offers to undo that. */
  async function deleteSnippet(snippet: UserSnippetShape) {
    // Found before the deletion, because undo needs the old place. `indexOf` compares objects,
    // which works since `found` holds the same ones as `snippets`.
    const index = snippets.indexOf(snippet)
    // If the change was not saved, the snippet is still there, so no undo is offered.
    if (!(await changeSnippets((list) => removeSnippet(list, snippet.id)))) return
    const undo = async () => {
      // Works on the list as it is when the button is pressed, so snippets added in the meantime
      // stay. An index past the end puts the snippet last: deleted from place 2, with one other
      // left by then, it returns at place 1. It is the same object, so its id and times come back
      // too.
      if (await changeSnippets((list) => list.toSpliced(index, 0, snippet))) setStatus('')
    }
    // The undo button is part of the status, so the next message takes the offer away.
    setStatus(
      <>
        Deleted “{snippet.name}”.{' '}
        <Button type="button" variant="link" className="text-12" onClick={() => void undo()}>
          Undo
        </Button>
      </>,
    )
  }

  // The heading counts all snippets whatever the filter, while the built-in row counts those that
  // match.
  return (
    <section aria-label="Snippets" className="shrink-0 border-t border-line px-2 py-1">
      <div className="flex items-center">
        <Toggle open={isOpen || isSearching} onToggle={() => setIsOpen(!isOpen)}>
          Snippets
          <Count>{snippets.length + BUILTIN_SNIPPETS.length}</Count>
        </Toggle>
        <SmallButton
          label="New snippet"
          onClick={() => {
            // Unfolds the list, so that the new snippet can be seen there once it is saved.
            setIsOpen(true)
            // Without an id, the draft is one that `upsertSnippet` adds instead of replacing
            // another.
            useSnippetEditor.getState().open({ name: '', prefix: '', description: '', body: '' })
          }}
        >
          <Plus />
        </SmallButton>
        <SmallButton label="Import snippets (JSON)" onClick={() => report(importFile)}>
          <Download />
        </SmallButton>
        <SmallButton
          label="Export your snippets (JSON)"
          disabled={snippets.length === 0}
          onClick={() => report(exportFile)}
        >
          <Upload />
        </SmallButton>
      </div>
      <p role="status" className="px-1.5 pb-1 text-12 wrap-anywhere text-fg-2 empty:hidden">
        {status}
      </p>
      {(isOpen || isSearching) && (
        <div className="max-h-65 overflow-auto low:max-h-36">
          {snippets.length === 0 && !isSearching && (
            <p className="px-1.5 py-1 text-12 text-fg-2">
              Select SQL in the editor, right-click, “Save Selection as Snippet…”.
            </p>
          )}
          {found.map((snippet) => (
            <OwnSnippet
              key={snippet.id}
              snippet={snippet}
              onDelete={() => void deleteSnippet(snippet)}
            />
          ))}
          <Toggle
            open={showsBuiltin || isSearching}
            onToggle={() => setShowsBuiltin(!showsBuiltin)}
          >
            Built-in ({foundBuiltin.length})
          </Toggle>
          {(showsBuiltin || isSearching) &&
            foundBuiltin.map((snippet) => (
              <SnippetButton key={snippet.prefix} snippet={snippet} className="text-fg-2" />
            ))}
        </div>
      )}
    </section>
  )
}

/**
 * The small buttons lie over the row and not inside it, since HTML allows no button within a
 * button. They are transparent, not removed, so the keyboard still reaches them and focus makes
 * them visible.
 */
function OwnSnippet({ snippet, onDelete }: { snippet: UserSnippetShape; onDelete: () => void }) {
  return (
    <div className="group relative">
      <SnippetButton snippet={snippet} icon={<Code />} />
      <span className="absolute top-px right-1 flex opacity-0 group-hover:opacity-100 has-focus-visible:opacity-100">
        <SmallButton
          label={`Edit ${snippet.name}`}
          onClick={() => useSnippetEditor.getState().open(snippet)}
        >
          <Pencil />
        </SmallButton>
        <SmallButton label={`Delete ${snippet.name}`} onClick={onDelete}>
          <Trash2 />
        </SmallButton>
      </span>
    </div>
  )
}

/**
 * A click inserts the body with its tab stops, while the tooltip shows it as plain text with the
 * labels filled in.
 */
function SnippetButton({
  snippet: { name, prefix, description, body },
  icon,
  className,
}: {
  snippet: Snippet
  /**
   * Also decides whether the prefix hides on hover or focus, to make room for the buttons that
   * `OwnSnippet` lays over it. Built-in rows pass no icon and keep their prefix in view.
   */
  icon?: ReactNode
  className?: string
}) {
  return (
    <button
      type="button"
      title={`${description || name}\n\n${previewBody(body)}`}
      onClick={() => insertSnippet(body)}
      className={cn(sidebarRowClass(false), 'pl-6.5', className)}
    >
      {icon}
      <span className="min-w-0 flex-1 truncate">{name}</span>
      <span
        className={cn(
          'max-w-2/5 truncate font-mono text-11 text-fg-2',
          icon !== undefined && 'group-focus-within:invisible group-hover:invisible',
        )}
      >
        {prefix}
      </span>
    </button>
  )
}

/**
 * Holds no state of its own, so a search can keep it open. A click during a search still flips the
 * stored state, which shows when the search ends.
 */
function Toggle({
  open,
  onToggle,
  children,
}: {
  open: boolean
  onToggle: () => void
  children: ReactNode
}) {
  const Chevron = open ? ChevronDown : ChevronRight
  return (
    <button
      type="button"
      aria-expanded={open}
      onClick={onToggle}
      className={cn(sidebarRowClass(false), 'flex-1')}
    >
      <Chevron className="size-3" />
      {children}
    </button>
  )
}

function Count({ children }: { children: number }) {
  return <span className="text-12 text-fg-3 tabular-nums">{children}</span>
}

/**
 * The icon is all that can be seen, so `label` is both the name for screen readers and the
 * tooltip.
 */
function SmallButton({
  label,
  ...button
}: {
  label: string
  disabled?: boolean
  onClick: () => void
  children: ReactNode
}) {
  return (
    <Button
      type="button"
      variant="ghost"
      size="icon-xs"
      aria-label={label}
      title={label}
      {...button}
    />
  )
}

/**
 * The body is not searched. An empty filter matches every snippet. As the fields are joined by
 * spaces, a filter can span two of them: `rows r` finds the name `Rows` with the prefix `r`.
 */
function matches({ name, prefix, description }: Snippet, filter: string): boolean {
  return `${name} ${prefix} ${description}`.toLowerCase().includes(filter.trim().toLowerCase())
}

/** Returns the text to show, or undefined when the user chose no file. */
async function importFile(): Promise<string | undefined> {
  const file = await pickTextFile(snippetFiles)
  if (!file) return undefined
  // Read after the file was picked, as the settings may have changed while the user was choosing.
  const { settings, updateSettings } = useSession.getState()
  const { snippets, taken, status } = importSnippets(file.text, settings.snippets, Date.now())
  // With nothing taken there is nothing to save, and `status` alone tells the result.
  if (taken > 0 && (await updateSettings({ snippets: [...snippets] })) !== null) {
    return 'Nothing was imported.' // `updateSettings` has already shown the reason
  }
  return status
}

async function exportFile(): Promise<string> {
  const { snippets } = useSession.getState().settings
  // Exports all of the user's snippets, whatever the filter shows, and none of the built-in ones.
  const text = exportSnippetsJson(snippets)
  const saved = await saveTextFile(snippetFiles, text, 'ketrel-snippets.json')
  // Unlike the undefined of `importFile`, the empty text clears an older message.
  if (!saved) return ''
  return `Exported ${snippets.length} ${plural(snippets.length, 'snippet')}`
}

/**
 * `change` gets the current list and has to return a new one, as `removeSnippet` and `toSpliced`
 * do, and not alter the session's own array. The result is true when the settings were saved.
 */
async function changeSnippets(
  change: (snippets: UserSnippetShape[]) => UserSnippetShape[],
): Promise<boolean> {
  const { settings, updateSettings } = useSession.getState()
  return (await updateSettings({ snippets: change(settings.snippets) })) === null
}
