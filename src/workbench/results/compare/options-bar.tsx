/*
 * Lets the user set which rows belong together and which values count as equal, and export the
 * differences. The options live in the compare store: controls read them from the session and
 * write a partial change back under its tab. The popovers for key and ignored columns share one
 * checklist and one way of matching names without regard to case, and they open only once both
 * sides are ready. The one state held here is the raw text of the tolerance field.
 */
import { Download, KeyRound } from 'lucide-react'
import { useState } from 'react'
import type { CompareOptions } from '../../store/compare/compare-records'
import type { CompareSession } from '../../store/compare/compare-session'
import { useCompare } from '../../store/compare/use-compare'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { Input } from '../../ui/input'
import { MenuContent } from '../../ui/menu-content'
import { MenuItem } from '../../ui/menu-item'
import { Pill } from '../../ui/pill'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { Strip } from '../../ui/strip'
import { KINDS } from './kinds'
import { SavedMenu } from './saved-menu'

interface BarProps {
  readonly session: CompareSession
}

/** What counts as the same row, and as the same value. */
export function OptionsBar({ session }: BarProps) {
  const { tabId, options, result, show } = session
  // Taken through getState because only the actions are needed. This does not subscribe the bar to
  // the store; new options arrive with the session prop.
  const { setOptions, exportDiff } = useCompare.getState()
  // Each control names only the option it changes.
  const set = (change: Partial<CompareOptions>) => setOptions(tabId, change)
  return (
    <Strip className="@container/options h-auto min-h-9 flex-wrap py-1">
      <KeyPopover session={session} />
      <IgnorePopover session={session} />
      <label
        title="Numbers closer than this count as equal"
        className="flex items-center gap-1.5 px-1.5 text-12 text-fg-2"
      >
        ± tolerance
        <ToleranceField value={options.tolerance} onChange={(tolerance) => set({ tolerance })} />
      </label>
      <Pill
        aria-pressed={options.ignoreCase}
        title="Treat Alice and alice as equal"
        onClick={() => set({ ignoreCase: !options.ignoreCase })}
      >
        Ignore case
      </Pill>
      <Pill
        aria-pressed={options.trimWhitespace}
        title="Ignore leading, trailing and repeated spaces in text"
        onClick={() => set({ trimWhitespace: !options.trimWhitespace })}
      >
        Ignore spaces
      </Pill>
      <span className="ml-auto flex gap-1">
        <SavedMenu session={session} />
        <Popover>
          <PopoverTrigger asChild>
            <Pill disabled={!result} aria-label="Export">
              <Download />
              <span className="@max-[860px]/options:hidden">Export</span>
            </Pill>
          </PopoverTrigger>
          <MenuContent aria-label="Export" align="end">
            <MenuItem label="Differences as CSV…" onClick={() => void exportDiff(tabId, 'csv')} />
            <MenuItem label="Differences as JSON…" onClick={() => void exportDiff(tabId, 'json')} />
            <p className="max-w-70 px-2 py-1 text-12 text-fg-2">
              Exports the kinds shown below:{' '}
              {show.map((kind) => KINDS[kind].noun).join(', ') || 'none'}.
            </p>
          </MenuContent>
        </Popover>
      </span>
    </Strip>
  )
}

/**
 * A suggestion replaces the whole key, while the checklist adds or removes one column of it. Both
 * end in setKeys, which hands over the complete new list.
 */
function KeyPopover({ session }: BarProps) {
  const { tabId, a, b, options, suggestions } = session
  const { keys } = options
  const isReady = bothReady(session)
  const setKeys = (keys: readonly string[]) => useCompare.getState().setOptions(tabId, { keys })
  const onB = new Set((b.source?.columns ?? []).map(lower))
  // Only a column that both sides have can identify a row on both. Names are matched without case
  // and shown in A's spelling: Id, Name and Note in A with name and id in B leave Id and Name.
  const shared = distinct((a.source?.columns ?? []).filter((name) => onB.has(lower(name))))
  // Only suggestions of a single column give a hint, since the reason for a pair says nothing
  // about either column alone. The length test also makes the assertion on keys[0] hold.
  const reasonOf = (name: string) =>
    suggestions.find((one) => one.keys.length === 1 && lower(one.keys[0]!) === lower(name))?.reason
  // A chosen key is named even while a side is not ready. Without a key, the label speaks of whole
  // rows only once both sides are there.
  const label =
    keys.length > 0 ? `Key: ${keys.join(', ')}` : isReady ? 'No key (whole rows)' : 'Key'
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Pill disabled={!isReady} title="Columns that identify the same row on both sides">
          <KeyRound />
          <span className="max-w-65 truncate">{label}</span>
        </Pill>
      </PopoverTrigger>
      <PopoverContent aria-label="Key" className="flex w-80 flex-col gap-2.5 p-3">
        <p className="text-12 text-fg-2">
          Rows match when these columns are equal. With none chosen, whole rows are compared.
        </p>
        {suggestions.length > 0 && (
          <div className="flex flex-wrap gap-1.5">
            {suggestions.map(({ keys, reason }) => (
              <Button
                key={keys.join()}
                type="button"
                size="xs"
                title={`Use ${keys.join(' + ')} (${reason})`}
                onClick={() => setKeys(keys)}
              >
                <span className="font-mono">{keys.join(' + ')}</span>
                <span className="text-fg-2">· {reason}</span>
              </Button>
            ))}
          </div>
        )}
        <ColumnChecklist
          columns={shared}
          chosen={keys}
          hintOf={reasonOf}
          onToggle={(name) => setKeys(toggledIn(keys, name))}
        />
        {keys.length > 0 && (
          <Button type="button" variant="link" className="self-start" onClick={() => setKeys([])}>
            Clear key
          </Button>
        )}
      </PopoverContent>
    </Popover>
  )
}

/**
 * Toggling a column also takes it out of the key, in the same call, so that a newly ignored column
 * does not go on identifying rows. Ticking it off again does not put it back into the key.
 */
function IgnorePopover({ session }: BarProps) {
  const { tabId, a, b, options } = session
  const { ignore, keys } = options
  // Unlike the key, this offers columns that only one side has.
  const columns = distinct([...(a.source?.columns ?? []), ...(b.source?.columns ?? [])])
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Pill
          disabled={!bothReady(session)}
          title="Columns left out of the comparison, like updated_at"
        >
          {ignore.length > 0 ? `Ignoring ${ignore.length}` : 'Ignore columns'}
        </Pill>
      </PopoverTrigger>
      <PopoverContent aria-label="Ignored columns" className="flex w-72 flex-col gap-2.5 p-3">
        <p className="text-12 text-fg-2">Left out of the comparison, for example updated_at.</p>
        <ColumnChecklist
          columns={columns}
          chosen={ignore}
          onToggle={(name) =>
            useCompare.getState().setOptions(tabId, {
              ignore: toggledIn(ignore, name),
              keys: keys.filter((key) => lower(key) !== lower(name)),
            })
          }
        />
      </PopoverContent>
    </Popover>
  )
}

/**
 * Holds no state: a tick reports the name alone, and the caller works out the new list. Names
 * serve as React keys, so the columns passed in must be distinct.
 */
function ColumnChecklist({
  columns,
  chosen,
  hintOf,
  onToggle,
}: {
  columns: readonly string[]
  chosen: readonly string[]
  hintOf?: (name: string) => string | undefined
  onToggle: (name: string) => void
}) {
  return (
    <ul className="-mx-1 max-h-65 overflow-y-auto">
      {columns.map((name) => (
        <li key={name}>
          <label className="flex h-6 items-center gap-2 rounded-xs px-1 hover:bg-hover">
            <Checkbox
              aria-label={name}
              checked={has(chosen, name)}
              onCheckedChange={() => onToggle(name)}
            />
            <span className="min-w-0 flex-1 truncate font-mono text-12">{name}</span>
            <span className="text-12 text-fg-2">{hintOf?.(name)}</span>
          </label>
        </li>
      ))}
    </ul>
  )
}

/** Keeps what is being typed, such as the "0." on the way to 0.5. */
function ToleranceField({ value, onChange }: { value: number; onChange: (value: number) => void }) {
  const [typed, setTyped] = useState<string>()
  // The typed text stays as long as it means the current value: "0.50" parses to 0.5 and keeps its
  // last zero. If the option becomes 2 by another way, the two no longer agree and 2 is shown. A
  // value of 0 becomes empty text, which lets the placeholder appear.
  const shown = typed !== undefined && toleranceOf(typed) === value ? typed : value || ''
  return (
    <Input
      type="number"
      inputMode="decimal"
      min={0}
      step="any"
      aria-label="Numeric tolerance"
      placeholder="0"
      value={shown}
      className="h-6 w-18 tabular-nums"
      onChange={({ target }) => {
        setTyped(target.value)
        onChange(toleranceOf(target.value))
      }}
    />
  )
}

/**
 * Empty text, negative numbers, text that is no number and numbers too large to be finite all give
 * 0, which means no tolerance.
 */
function toleranceOf(text: string): number {
  const value = Number(text)
  return Number.isFinite(value) && value > 0 ? value : 0
}

/**
 * Both sides must be ready, since the column lists are built from the two sources together.
 */
export function bothReady({ a, b }: CompareSession): boolean {
  return a.status === 'ready' && b.status === 'ready'
}

const lower = (name: string) => name.toLowerCase()
const has = (names: readonly string[], name: string) =>
  names.some((one) => lower(one) === lower(name))

/**
 * A shorter list after filtering means that the name was there, so the removal stands; otherwise
 * the name goes to the end. From id and Name, toggling "name" leaves id, while toggling "day"
 * gives id, Name, day. The list passed in is not altered.
 */
function toggledIn(names: readonly string[], name: string): string[] {
  const left = names.filter((one) => lower(one) !== lower(name))
  return left.length < names.length ? left : [...names, name]
}

/**
 * Of names that differ only in case, keeps the spelling of the first and the place of the last.
 * The list is walked backwards, and a Map lets a later value overwrite an earlier one without
 * moving its key: Id, Name, id becomes Name, Id.
 */
function distinct(names: readonly string[]): string[] {
  return [...new Map(names.toReversed().map((name) => [lower(name), name])).values()].toReversed()
}
