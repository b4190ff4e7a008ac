import { Bookmark, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { useConnectionLabel } from '../../store/presentation/connection-label'
import type { CompareSession } from '../../store/compare/compare-session'
import { savedList } from '../../store/compare/saved-comparison'
import { useCompare } from '../../store/compare/use-compare'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { Pill } from '../../ui/pill'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'

/** Saves a comparison to repeat it later, and opens saved ones. */
export function SavedMenu({ session }: { session: CompareSession }) {
  const [open, setOpen] = useState(false)
  const settings = useSession((session) => session.settings)
  const current = savedList({ settings }).find(({ id }) => id === session.savedId)
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Pill aria-label={current?.name ?? 'Saved'}>
          <Bookmark />
          <span className="max-w-40 truncate @max-[860px]/options:hidden">
            {current?.name ?? 'Saved'}
          </span>
        </Pill>
      </PopoverTrigger>
      <PopoverContent aria-label="Saved comparisons" align="end" className="w-80 p-3">
        <SavedForm session={session} currentName={current?.name} onDone={() => setOpen(false)} />
        <SavedEntries tabId={session.tabId} onDone={() => setOpen(false)} />
      </PopoverContent>
    </Popover>
  )
}

function SavedForm({
  session,
  currentName,
  onDone,
}: {
  session: CompareSession
  currentName: string | undefined
  onDone: () => void
}) {
  const { tabId, a, b } = session
  const labelOf = useConnectionLabel()
  const [name, setName] = useState(
    currentName ?? [a, b].map((side) => labelOf({ name: side.connectionName })).join(' vs '),
  )
  const isReady = a.status === 'ready' && b.status === 'ready'
  return (
    <form
      className="flex flex-col gap-2"
      onSubmit={(event) => {
        event.preventDefault()
        if (!isReady) return
        useCompare.getState().save(tabId, name)
        onDone()
      }}
    >
      <div className="flex gap-2">
        <Input
          aria-label="Comparison name"
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <Button type="submit" variant="primary" disabled={!isReady || name.trim() === ''}>
          {currentName === undefined ? 'Save' : 'Update'}
        </Button>
      </div>
      <p className="text-12 text-fg-2">
        Saves both queries, their connections, the key and the ignore rules. Not the rows.
      </p>
    </form>
  )
}

function SavedEntries({ tabId, onDone }: { tabId: string; onDone: () => void }) {
  const settings = useSession((session) => session.settings)
  const saved = savedList({ settings })
  const labelOf = useConnectionLabel()
  if (saved.length === 0) return null
  return (
    <ul className="-mx-1.5 mt-2.5 max-h-55 overflow-y-auto border-t border-line pt-2">
      {saved.map((entry) => (
        <li key={entry.id} className="group flex items-center rounded-sm hover:bg-hover">
          <button
            type="button"
            className="min-w-0 flex-1 rounded-sm px-1.5 py-1 text-left outline-none focus-visible:shadow-focus"
            onClick={() => {
              useCompare.getState().load(tabId, entry)
              onDone()
            }}
          >
            <span className="block truncate">{entry.name}</span>
            <span className="block truncate text-12 text-fg-2">
              {labelOf({ name: entry.a.connectionName ?? 'active' })} →{' '}
              {labelOf({ name: entry.b.connectionName ?? 'active' })}
            </span>
          </button>
          <Button
            type="button"
            variant="ghost"
            size="icon-xs"
            aria-label={`Delete ${entry.name}`}
            title={`Delete ${entry.name}`}
            className="mr-1 opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
            onClick={() => useCompare.getState().remove(entry.id)}
          >
            <Trash2 />
          </Button>
        </li>
      ))}
    </ul>
  )
}
