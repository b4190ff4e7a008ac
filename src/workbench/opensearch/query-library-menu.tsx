// Lists what was run or saved in tabs of the same kind, so that it can be used again.

import { Bookmark, History, Trash2 } from 'lucide-react'
import { useState, type FormEvent, type SyntheticEvent } from 'react'
import { flushSync } from 'react-dom'
import { entryWithoutSecrets, type OsQueryEntry } from '../store/stored/os-library'
import { useOsStore } from '../store/opensearch/use-os-store'
import { Button } from '../ui/button'
import { cn } from '../ui/cn'
import { IconButton } from '../ui/icon-button'
import { Input } from '../ui/input'
import { MenuLabel, MenuSeparator } from '../ui/menu'
import { MenuContent } from '../ui/menu-content'
import { MenuItem } from '../ui/menu-item'
import { Pill } from '../ui/pill'
import { Popover, PopoverTrigger } from '../ui/popover'
import { entryLabel } from './entry-label'

/**
 * Counted after the filter by kind, so runs of other kinds do not use up any of the 30 places.
 */
const SHOWN_RUNS = 30

export interface QueryLibraryMenuProps {
  /**
   * Both the saved queries and the history are narrowed to these kinds.
   */
  kinds: readonly OsQueryEntry['kind'][]
  /**
   * Without it neither the item for saving nor the form for the name is rendered, and the menu
   * only offers what is already there.
   */
  current?: OsQueryEntry | undefined // what could be saved
  /**
   * Gets saved queries and past runs alike, as the stored entry and not just its text.
   */
  onPick: (entry: OsQueryEntry) => void
}

/**
 * Holds the one choice that spans the menu: whether a name is being typed. While it is, SaveForm
 * stands above the rows and the item that opened it is gone; the rows themselves keep their own
 * state in LibraryRows. Every opening or closing of the popover resets the choice, so a half-typed
 * name does not come back the next time.
 */
export function QueryLibraryMenu(props: QueryLibraryMenuProps) {
  const { current } = props
  const [isNaming, setNaming] = useState(false)
  return (
    <Popover onOpenChange={() => setNaming(false)}>
      <PopoverTrigger asChild>
        <IconButton variant="plain" label="Saved queries and history">
          <History />
        </IconButton>
      </PopoverTrigger>
      <MenuContent
        aria-label="Saved queries and history"
        side="top"
        align="end"
        className="w-95"
        above={
          isNaming && current && <SaveForm current={current} onSaved={() => setNaming(false)} />
        }
      >
        {current && !isNaming && (
          <MenuItem
            icon={<Bookmark />}
            label="Save current query…"
            onClick={(event) => {
              event.preventDefault() // the menu stays, below the field for the name
              setNaming(true)
            }}
          />
        )}
        <LibraryRows {...props} />
      </MenuContent>
    </Popover>
  )
}

/**
 * Renders the saved queries, then the history, each with a button that asks before it removes
 * anything. The first press only records what is asked about; the store is changed when the
 * Question that takes the button's place is confirmed.
 */
function LibraryRows({ kinds, onPick }: QueryLibraryMenuProps) {
  // The selectors return the stored arrays as they are, and the filters run further down. A
  // selector that filtered would return a new array on each call, which the store hook would take
  // for a change.
  const all = useOsStore((store) => store.saved)
  const runs = useOsStore((store) => store.history)
  const { clearHistory, deleteSaved } = useOsStore.getState()
  // One value serves all the questions, so at most one is open: asking about a second query puts
  // the first one's button back.
  const [asked, setAsked] = useState<string | null>(null) // the id of a saved query, or 'history'
  const keep = () => setAsked(null)
  const ask = (event: SyntheticEvent, about: string) => {
    event.preventDefault() // the menu stays
    setAsked(about)
  }
  const saved = all.filter(({ kind }) => kinds.includes(kind))
  // Filter before slice: with 40 runs of another kind in front, cutting first would leave this
  // list empty although it has runs to show.
  const history = runs.filter(({ kind }) => kinds.includes(kind)).slice(0, SHOWN_RUNS)
  return (
    <>
      <MenuLabel>Saved</MenuLabel>
      {saved.length === 0 && <Nothing>No saved queries</Nothing>}
      {saved.map((query) => (
        <div key={query.id} className="group/saved relative">
          <MenuItem
            className={asked === query.id ? 'pr-28' : 'pr-8'}
            label={
              <>
                {query.name}
                <span className="pl-2 font-mono text-11 opacity-75">{entryLabel(query)}</span>
              </>
            }
            onClick={() => onPick(query)}
          />
          {asked === query.id ? (
            <Question
              verb="Delete"
              className="absolute top-0 right-0"
              onConfirm={() => deleteSaved(query.id)}
              onKeep={keep}
            />
          ) : (
            <Button
              type="button"
              role="menuitem"
              data-beside=""
              variant="ghost"
              size="icon-xs"
              aria-label={`Delete saved query ${query.name}`}
              title="Delete"
              className="absolute top-0 right-0 opacity-0 group-focus-within/saved:opacity-100 group-hover/saved:opacity-100"
              onClick={(event) => ask(event, query.id)}
            >
              <Trash2 />
            </Button>
          )}
        </div>
      ))}
      <MenuSeparator />
      <div className="flex items-center justify-between pr-2">
        <MenuLabel>
          {asked === 'history' ? 'Clear the history of every OpenSearch view?' : 'History'}
        </MenuLabel>
        {asked === 'history' && (
          <Question
            verb="Clear"
            onConfirm={() => {
              // The question depends on the local state and not on the store, so keep has to
              // withdraw it. Without that it would go on standing in place of the heading after
              // the history was cleared.
              clearHistory()
              keep()
            }}
            onKeep={keep}
          />
        )}
        {asked !== 'history' && history.length > 0 && (
          <Button
            type="button"
            role="menuitem"
            data-beside=""
            variant="link"
            className="text-12"
            onClick={(event) => ask(event, 'history')}
          >
            Clear
          </Button>
        )}
      </div>
      {history.length === 0 && <Nothing>Nothing run yet</Nothing>}
      <div className="max-h-65 overflow-y-auto">
        {history.map((run) => (
          <MenuItem
            key={run.id}
            label={
              <span className={cn('font-mono text-12', !run.ok && 'text-danger-text')}>
                {entryLabel(run)}
              </span>
            }
            hint={timeOf(run.at)}
            onClick={() => onPick(run)}
          />
        ))}
      </div>
    </>
  )
}

/**
 * The verb labels the button that confirms; className lets a saved row lay the two answers over
 * its right end, while the history heading has them in its normal flow.
 */
interface QuestionProps {
  verb: string
  className?: string
  onConfirm: () => void
  onKeep: () => void
}

/** Asks in the place of the button that was pressed. The safe answer has the focus. */
function Question({ verb, className, onConfirm, onKeep }: QuestionProps) {
  // Both answers carry the menuitem role, the one stayInMenu searches for when it moves the focus.
  // The const assertion keeps the values as literal types, which the props of Button can then
  // check.
  const answer = { type: 'button', role: 'menuitem', 'data-beside': '', size: 'xs' } as const
  return (
    <span className={cn('flex gap-1', className)}>
      <Button {...answer} variant="destructive" onClick={(event) => stayInMenu(event, onConfirm)}>
        {verb}
      </Button>
      <Button {...answer} autoFocus onClick={(event) => stayInMenu(event, onKeep)}>
        Keep
      </Button>
    </span>
  )
}

/**
 * Asks for a name and stores a copy of the current entry under it. The note below the field
 * appears only if entryWithoutSecrets would change the text, so a query it leaves alone is saved
 * without a warning.
 */
function SaveForm({ current, onSaved }: { current: OsQueryEntry; onSaved: () => void }) {
  const [name, setName] = useState('')
  const save = (event: FormEvent) => {
    event.preventDefault()
    // A blank name, such as three spaces, ends here with the form still open; the submit button is
    // disabled by the same test.
    if (name.trim() === '') return
    // onSaved removes this form together with the focused field, so both steps run inside
    // stayInMenu, which then finds a new place for the focus.
    stayInMenu(event, () => {
      useOsStore.getState().saveQuery({ ...current, name })
      onSaved()
    })
  }
  return (
    <form onSubmit={save} className="flex flex-wrap gap-1 p-2 pb-0">
      <Input
        autoFocus
        value={name}
        placeholder="Query name"
        aria-label="Query name"
        onChange={(event) => setName(event.target.value)}
      />
      <Pill type="submit" disabled={name.trim() === ''}>
        Save
      </Pill>
      {entryWithoutSecrets(current).text !== current.text && (
        <p className="w-full px-1 text-12 text-fg-2">
          The body may hold secrets. Only the method and the path are saved.
        </p>
      )}
    </form>
  )
}

/**
 * Takes a step that removes the focused element, and keeps the focus in the menu: the next keys would otherwise
 * change the query behind it.
 */
function stayInMenu(event: SyntheticEvent, step: () => void): void {
  event.preventDefault() // or the choice would close the menu
  // Looked up before the step runs: afterwards the element may be detached, and closest would no
  // longer reach the popover.
  const menu = event.currentTarget.closest('[data-popover]')
  // Renders at once instead of after the handler. Otherwise the search below would still see the
  // old items and could focus one that is about to vanish.
  flushSync(step)
  // Takes the first menu item in document order, wherever the removed element was. If the popover
  // or an item is missing, the focus is left alone.
  menu?.querySelector<HTMLElement>('[role="menuitem"]')?.focus()
}

/**
 * Stands in for an empty list. It is a plain paragraph without the menuitem role, so stayInMenu
 * passes over it.
 */
function Nothing({ children }: { children: string }) {
  return <p className="pb-1 pl-6.5 text-12 text-fg-2">{children}</p>
}

/**
 * Takes milliseconds since the epoch. The undefined locale means that of the user's environment,
 * so the same run may read 14:05 or 02:05 PM.
 */
function timeOf(at: number): string {
  return new Date(at).toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
}
