/*
 * Draws a JSON value as nested lists with a filter above them. The filter text becomes a set of
 * paths, which goes unchanged down the tree; JsonItem calls itself for the members it shows and
 * leaves out those whose path is not in the set. Both sides must therefore build paths with
 * membersOf, starting from the same empty root path. Each item remembers for itself whether it is
 * open and how many members it may draw.
 */
import { useDeferredValue, useMemo, useState } from 'react'
import { isContainer, writeJson, type JsonValue } from '../cells/json-document'
import { JsonFoldButton } from '../cells/json-fold-button'
import { cn } from '../../ui/cn'
import { Input } from '../../ui/input'
import { matchingPaths, membersOf } from './json-paths'
import { LongValue, MoreButton } from './value-text'

/** A document whose parts open one by one. */
export function JsonTree({ value }: { value: JsonValue }) {
  const [filter, setFilter] = useState('')
  // The input shows new letters at once, while the search through the whole document and the
  // redrawn tree may lag behind, so typing is not held up.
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
  readonly name?: string | number // the root has none
  readonly value: JsonValue
  readonly path: string
  readonly depth: number
  readonly matches: ReadonlySet<string> | undefined // undefined: all are shown
}

const FIRST_MEMBERS = 100 // a long list would hold up the page

/** Members stand below their parent's name, not beside it: deep ones would have no room left. */
function JsonItem({ name, value, path, depth, matches }: JsonItemProps) {
  // The root and its direct members start open, deeper ones closed. A filter opens nothing: a
  // match further down appears once its parents are opened.
  const [isOpen, setOpen] = useState(depth < 2)
  // Grows tenfold with each click. Of 2,500 members 100 are drawn first, then 1,000 with "1,500
  // more" below, then all.
  const [shown, setShown] = useState(FIRST_MEMBERS)
  const members = useMemo(() => membersOf(value, path), [value, path])
  // Members of a closed item are not rendered at all, so they forget what was open below them.
  const visible = isOpen ? members.filter((member) => matches?.has(member.path) ?? true) : []
  return (
    <>
      <div className="flex items-start gap-1.5">
        {name !== undefined && (
          <span title={String(name)} className="max-w-40 shrink-0 truncate text-fg-2">
            {name}:
          </span>
        )}
        {isContainer(value) ? (
          <JsonFoldButton
            isOpen={isOpen}
            onToggle={() => setOpen(!isOpen)}
            count={members.length}
            isArray={Array.isArray(value)}
          />
        ) : (
          <span className={cn('min-w-0 wrap-anywhere', value === null && 'text-null')}>
            <LongValue text={writeJson(value)} />
          </span>
        )}
      </div>
      {visible.length > 0 && (
        <ul className="ml-1.5 border-l border-line-soft pl-3">
          {visible.slice(0, shown).map(({ key, ...member }) => (
            <li key={key}>
              <JsonItem name={key} {...member} depth={depth + 1} matches={matches} />
            </li>
          ))}
          {visible.length > shown && (
            <li>
              <MoreButton onClick={() => setShown(shown * 10)}>
                {(visible.length - shown).toLocaleString()} more
              </MoreButton>
            </li>
          )}
        </ul>
      )}
    </>
  )
}
