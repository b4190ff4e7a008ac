// The bodies of the typed editor for values that are chosen rather than written.

import { Dices } from 'lucide-react'
import { useRef, type KeyboardEvent } from 'react'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { fieldLook } from '../../ui/field-look'
import { Input } from '../../ui/input'
import type { EditorBodyProps } from './editor-body'
import { cycleBool, generateUuid, parseBool } from './scalar-text'
import { labelTyped } from './typed-choice'

const ONE_WORD_MS = 1_000 // the longest pause between letters of the same label

interface EnumBodyProps extends EditorBodyProps {
  readonly labels: readonly string[]
  readonly typed?: string | undefined // the character that opened the editor
  readonly onChoose: () => void
}

export function EnumBody({ draft, onDraft, labels, typed = '', onChoose }: EnumBodyProps) {
  const isChosen = draft !== null && labels.includes(draft)
  const search = useRef({ text: typed, at: Infinity }) // the first letter counts, however slowly the editor opened

  /** Finds a label by its first letters. The list's own search does not know the letter that opened the editor. */
  function useKey(event: KeyboardEvent) {
    const { key, timeStamp } = event
    if (event.ctrlKey || event.metaKey || event.altKey || [...key].length !== 1) return
    event.preventDefault()
    const before = timeStamp - search.current.at < ONE_WORD_MS ? search.current.text : ''
    search.current = { text: before + key, at: timeStamp }
    const label = labelTyped(labels, before + key, draft)
    if (label !== undefined) onDraft(label)
  }

  return (
    <select
      data-first-focus
      aria-label="Enum value"
      size={Math.min(8, Math.max(2, labels.length))}
      value={isChosen ? labels.indexOf(draft) : -1}
      onChange={({ target }) => onDraft(labels[Number(target.value)] ?? null)}
      onKeyDown={useKey}
      onDoubleClick={onChoose}
      className={cn(
        fieldLook,
        'w-full overflow-y-auto p-1 font-mono [&_option]:rounded-xs [&_option]:px-2 [&_option]:leading-5.5',
        // In a focused list, the browser ignores other ways to colour the chosen line.
        '[&_option:checked]:bg-[linear-gradient(var(--accent-fill)_0_0)]',
        '[&_option:checked]:[-webkit-text-fill-color:white]',
      )}
    >
      {/* Without it the first label would look chosen, and choosing it would change nothing. */}
      <option value={-1} hidden />
      {labels.map((label, index) => (
        <option key={label} value={index}>
          {label}
        </option>
      ))}
    </select>
  )
}

export function BoolBody({
  draft,
  onDraft,
  words: [whenTrue, whenFalse],
}: EditorBodyProps & { readonly words: readonly [string, string] }) {
  const state = parseBool(draft) ?? null
  const choose = (next: boolean | null) =>
    onDraft(next === null ? null : next ? whenTrue : whenFalse)

  function useKey(event: KeyboardEvent) {
    const named = { t: true, 1: true, f: false, 0: false, n: null }[event.key.toLowerCase()]
    if (event.metaKey || event.ctrlKey || event.altKey) return
    if (event.key === 'ArrowRight' || event.key === ' ') choose(cycleBool(state))
    else if (event.key === 'ArrowLeft') choose(cycleBool(state, true))
    else if (named !== undefined) choose(named)
    else return
    event.preventDefault()
  }

  return (
    <div
      data-first-focus
      role="radiogroup"
      aria-label="Boolean value"
      tabIndex={0}
      onKeyDown={useKey}
      className="flex h-7 rounded-sm bg-control p-0.5 outline-none focus-visible:shadow-focus"
    >
      {[null, true, false].map((choice) => (
        <button
          key={String(choice)}
          type="button"
          role="radio"
          tabIndex={-1}
          aria-checked={choice === state}
          onMouseDown={(event) => event.preventDefault()} // the group keeps the focus, and its keys
          onClick={() => choose(choice)}
          className={cn(
            'flex-1 rounded-xs font-mono text-13 text-fg-2 outline-none hover:text-fg',
            'aria-checked:bg-thumb aria-checked:text-fg aria-checked:shadow-thumb',
          )}
        >
          {choice === null ? 'NULL' : String(choice)}
        </button>
      ))}
    </div>
  )
}

export function UuidBody({ draft, onDraft }: EditorBodyProps) {
  return (
    <div className="flex gap-2">
      <Input
        data-first-focus
        aria-label="UUID"
        placeholder="00000000-0000-0000-0000-000000000000"
        spellCheck={false}
        value={draft ?? ''}
        onChange={({ target }) => onDraft(target.value)}
        className="font-mono text-12"
      />
      <Button
        type="button"
        title="Generate a random (v4) UUID"
        className="h-6.5 shrink-0 px-2.5"
        onClick={() => onDraft(generateUuid())}
      >
        <Dices />
        Generate
      </Button>
    </div>
  )
}
