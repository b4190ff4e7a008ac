/*
 * Draws a JSON value as a nested tree under a filter box. The filter text becomes one set of
 * matching paths, which goes down unchanged through the levels. Each item lists those of its
 * members whose path is in the set and draws them through the same component, until a value
 * without members ends the recursion as text. Whether an item is open, and how many members it
 * shows, is its own state.
 */
import { useDeferredValue, useMemo, useState } from 'react'
import { isContainer, writeJson, type JsonValue } from '../cells/json-document'
import { JsonFoldButton } from '../cells/json-fold-button'
import { cn } from '../ui/cn'
import { Input } from '../ui/input'
import { matchingPaths, membersOf } from './json-paths'

/** A document whose parts open one by one. */
export function JsonTree({ value }: { value: JsonValue }) {
  const [filter, setFilter] = useState('')
  // The box shows each keystroke at once, while the search and the tree may lag behind with the
  // older text.
  const wanted = useDeferredValue(filter)
  const matches = useMemo(() => matchingPaths(value, wanted), [value, wanted])
  return (
    <>
      <Input
        aria-label="Filter keys / values"
        placeholder="Filter keys / values…"
        value={filter}
        onChange={({ target }) => setFilter(target.value)}
        className="mb-2"
      />
      <div className="font-mono text-12/5.5 select-text">
        <JsonItem value={value} path="" depth={0} matches={matches} />
      </div>
    </>
  )
}

interface JsonItemProps {
  readonly value: JsonValue
  readonly path: string
  readonly depth: number
  readonly matches: ReadonlySet<string> | undefined // undefined: all are shown
}

/**
 * Each click on the last line multiplies this by ten: of 2,500 members 100 are drawn, then 1,000,
 * then all.
 */
const FIRST_MEMBERS = 100 // a long list would hold up the page

function JsonItem({ value, path, depth, matches }: JsonItemProps) {
  // Depth counts for the first render only: the root and its members start open. Folding an item
  // unmounts what is below it, so that starts afresh when opened again.
  const [isOpen, setOpen] = useState(depth < 2)
  const [shown, setShown] = useState(FIRST_MEMBERS)
  // The hooks stand above this return because an item may change between a scalar and a container,
  // and React needs the same hooks in each render.
  if (!isContainer(value)) {
    return (
      <span className={cn('wrap-anywhere', value === null && 'text-null')}>{writeJson(value)}</span>
    )
  }
  const members = membersOf(value, path)
  // Without a set, the lookup gives undefined and the member stays; a false from the set is kept,
  // since ?? replaces only null and undefined.
  const visible = isOpen ? members.filter((member) => matches?.has(member.path) ?? true) : []
  return (
    <>
      <JsonFoldButton
        isOpen={isOpen}
        onToggle={() => setOpen(!isOpen)}
        count={members.length}
        isArray={Array.isArray(value)}
      />
      {visible.length > 0 && (
        <ul className="ml-1.5 border-l border-line-soft pl-3">
          {visible.slice(0, shown).map((member) => (
            <li key={member.key} className="flex items-start gap-1.5">
              <span title={String(member.key)} className="max-w-40 shrink-0 truncate text-fg-2">
                {member.key}:
              </span>
              <div className="min-w-0 flex-1">
                <JsonItem
                  value={member.value}
                  path={member.path}
                  depth={depth + 1}
                  matches={matches}
                />
              </div>
            </li>
          ))}
          {visible.length > shown && (
            <li>
              <button
                type="button"
                onClick={() => setShown(shown * 10)}
                className="rounded-xs text-accent-text outline-none hover:underline focus-visible:shadow-focus"
              >
                {(visible.length - shown).toLocaleString()} more
              </button>
            </li>
          )}
        </ul>
      )}
    </>
  )
}
