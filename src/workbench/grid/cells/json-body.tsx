/*
 * Edits a JSON document as text or as a tree, both working on the same `draft` string. The tree
 * keeps no document: each render reads it from the draft, and a change travels up from a leaf as a
 * path and a value, is applied to the document at the root, and goes out as new text through
 * `onDraft`. Which nodes are open and how many entries they show is local state, lost when the
 * view switches to Code. Values and new keys are typed in small fields that replace a button while
 * open.
 */
import { Trash2 } from 'lucide-react'
import { useLayoutEffect, useRef, useState } from 'react'
import { minifyJson, prettyJson } from '../../../shared/json-text'
import { matchesChord } from '../../../shared/keymap/match-chord'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { Hint } from '../../ui/hint'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Segmented } from '../../ui/segmented'
import type { EditorBodyProps } from './editor-body'
import {
  isContainer,
  jsonDeleteAt,
  jsonLeafText,
  jsonSetAt,
  parseJsonLeaf,
  readJson,
  writeJson,
  type JsonPath,
  type JsonValue,
} from './json-document'
import { JsonFoldButton } from './json-fold-button'
import { parseJson } from './json-fault'
import { ValueArea } from './value-area'

interface JsonBodyProps extends EditorBodyProps {
  readonly isWaiting: boolean // the document is still being read, and the draft is empty
}

export function JsonBody({ draft, onDraft, isWaiting }: JsonBodyProps) {
  const [view, setView] = useState<'code' | 'tree'>('code')
  const field = useRef<HTMLTextAreaElement>(null)
  // When the user selects all before the document is there, it is selected as soon as it is.
  const isAllWanted = useRef(false)
  // A layout effect selects the text before it is painted. The field may be missing, because the
  // tree takes its place once the document is there.
  useLayoutEffect(() => {
    if (!isWaiting && isAllWanted.current) field.current?.select()
  }, [isWaiting])
  // NULL is not a document, so both formatting buttons are disabled for it.
  const isValid = draft !== null && parseJson(draft).ok
  // A `write` that returns undefined leaves the draft as it is.
  const rewrite = (write: (text: string) => string | undefined) => {
    const text = write(draft ?? '')
    if (text !== undefined) onDraft(text)
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center gap-1">
        <Segmented
          size="sm"
          ariaLabel="Shown as"
          options={[
            { value: 'code', label: 'Code' },
            { value: 'tree', label: 'Tree' },
          ]}
          value={view}
          onChange={setView}
        />
        <span className="flex-1" />
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={!isValid}
          onClick={() => rewrite(prettyJson)}
        >
          Pretty-print
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={!isValid}
          onClick={() => rewrite(minifyJson)}
        >
          Minify
        </Button>
      </div>
      {view === 'tree' && !isWaiting ? (
        <JsonTree draft={draft} onDraft={onDraft} />
      ) : (
        <ValueArea
          ref={field}
          data-first-focus
          aria-label="JSON"
          aria-invalid={draft !== null && !isValid && !isWaiting}
          aria-busy={isWaiting}
          placeholder={isWaiting ? 'Reading the document…' : undefined}
          rows={10}
          value={draft ?? ''}
          onValue={(text) => {
            // Typing after a select all ends that selection, so the wish for it must not outlive
            // the change.
            isAllWanted.current = false
            onDraft(text)
          }}
          onKeyDown={({ nativeEvent }) => {
            // Only remembers the key; the browser does the selecting. The flag matters just when
            // `isWaiting` changes.
            if (matchesChord(nativeEvent, { key: 'a', mod: true })) isAllWanted.current = true
          }}
          className="resize-y"
        />
      )}
    </div>
  )
}

/**
 * A null draft is the NULL of the database, while the text `null` is a document with one leaf.
 * That is why an unreadable document is told apart by undefined.
 */
function JsonTree({ draft, onDraft }: EditorBodyProps) {
  if (draft === null) return <Hint>NULL — switch to Code to type a document.</Hint>
  const document = readJson(draft)
  if (document === undefined) {
    return (
      <Hint>The document is not valid JSON yet — fix it in the Code view to use the tree.</Hint>
    )
  }
  // Any change in the tree writes the whole document anew and pretty-printed, so a minified draft
  // does not stay minified.
  const write = (changed: JsonValue) => onDraft(writeJson(changed, { isPretty: true }))
  return (
    <div className="font-mono text-12/5.5">
      <JsonNode
        value={document}
        path={[]}
        onSet={(path, value) => write(jsonSetAt(document, path, value))}
        onDelete={(path) => write(jsonDeleteAt(document, path))}
      />
    </div>
  )
}

interface JsonNodeProps {
  readonly value: JsonValue
  /**
   * Keys and array indexes from the root down; the root itself is `[]`.
   */
  readonly path: JsonPath
  readonly onSet: (path: JsonPath, value: JsonValue) => void
  readonly onDelete: (path: JsonPath) => void
}

/**
 * Each press on "Show more" multiplies the number by ten: 100, 1,000, 10,000.
 */
const FIRST_ENTRIES = 100

function JsonNode({ value, path, onSet, onDelete }: JsonNodeProps) {
  // The root and its direct children start open, with path lengths 0 and 1. Deeper containers
  // start closed and render none of their entries until opened.
  const [isOpen, setOpen] = useState(path.length < 2)
  const [shown, setShown] = useState(FIRST_ENTRIES) // a long list would hold up the page
  // This return has to stay below the hooks, because React needs the same hooks in each render
  // even if the value turns from a leaf into a container.
  if (!isContainer(value)) return <JsonLeaf value={value} onChange={(text) => onSet(path, text)} />
  const isArray = Array.isArray(value)
  // Gives arrays and objects one shape, so `["a", "b"]` becomes `[0, "a"]` and `[1, "b"]`. Indexes
  // stay numbers in the path, and adding an item to these two sets index 2.
  const entries: [string | number, JsonValue][] = isArray ? [...value.entries()] : [...value]
  return (
    <>
      <JsonFoldButton
        isOpen={isOpen}
        onToggle={() => setOpen(!isOpen)}
        count={entries.length}
        isArray={isArray}
      />
      {isOpen && (
        <ul className="ml-1.5 border-l border-line-soft pl-3">
          {entries.slice(0, shown).map(([key, child]) => (
            <li key={key} className="group/entry relative flex items-start gap-1.5 pr-6">
              <span className="max-w-40 shrink-0 truncate text-fg-2">{key}:</span>
              <div className="min-w-0 flex-1">
                <JsonNode value={child} path={[...path, key]} onSet={onSet} onDelete={onDelete} />
              </div>
              <IconButton
                variant="plain"
                label={`Remove ${key}`}
                onClick={() => onDelete([...path, key])}
                className="absolute top-0 right-0 size-5.5 opacity-0 group-has-[>:hover]/entry:opacity-100 focus-visible:opacity-100"
              >
                <Trash2 className="size-3" />
              </IconButton>
            </li>
          ))}
          {entries.length > shown && (
            <li>
              <Button
                type="button"
                variant="link"
                className="text-12"
                onClick={() => setShown(shown * 10)}
              >
                Show more of {entries.length.toLocaleString()}
              </Button>
            </li>
          )}
          <li>
            {isArray ? (
              <AddButton label="item" onClick={() => onSet([...path, entries.length], null)} />
            ) : (
              <NewKey onAdd={(key) => onSet([...path, key], null)} />
            )}
          </li>
        </ul>
      )}
    </>
  )
}

interface JsonLeafProps {
  readonly value: JsonValue
  readonly onChange: (value: JsonValue) => void
}

/**
 * Shows a value as a button that turns into a field when pressed. Enter and leaving the field both
 * keep what was typed; only Escape drops it.
 */
function JsonLeaf({ value, onChange }: JsonLeafProps) {
  const field = useInnerField()
  const text = jsonLeafText(value)
  if (field.isOpen) {
    return (
      <InnerField
        label="Value"
        initial={text}
        onEnd={(typed, how) => {
          field.close(how)
          // The comparison with the first text keeps a mere look at a value from rewriting the
          // document.
          if (how !== 'escape' && typed !== text) onChange(parseJsonLeaf(typed))
        }}
      />
    )
  }
  return (
    <button
      type="button"
      autoFocus={field.hadKeys}
      title={'Click to edit (numbers, true, false, null and "text" keep their type)'}
      onClick={field.open}
      className={cn(
        'block max-w-full truncate rounded-xs px-0.5 text-left outline-none hover:bg-control focus-visible:shadow-focus',
        value === null ? 'text-null' : typeof value !== 'string' && 'text-accent-text',
      )}
    >
      {text}
    </button>
  )
}

/**
 * Unlike a leaf, this field adds something only on Enter; leaving it drops the typed key. The new
 * key starts with the value null.
 */
function NewKey({ onAdd }: { readonly onAdd: (key: string) => void }) {
  const field = useInnerField()
  if (!field.isOpen) {
    return <AddButton label="key" autoFocus={field.hadKeys} onClick={field.open} />
  }
  return (
    <InnerField
      label="New key"
      placeholder="key"
      initial=""
      onEnd={(key, how) => {
        // Returns before closing, so Enter on an empty field leaves it open.
        if (how === 'enter' && key === '') return
        field.close(how)
        if (how === 'enter') onAdd(key)
      }}
    />
  )
}

interface AddButtonProps {
  readonly label: string
  readonly autoFocus?: boolean
  readonly onClick: () => void
}

function AddButton({ label, ...button }: AddButtonProps) {
  return (
    <button
      type="button"
      className="rounded-xs px-0.5 text-fg-3 outline-none hover:text-fg focus-visible:shadow-focus"
      {...button}
    >
      + {label}
    </button>
  )
}

/**
 * 'left' means that the field lost the focus without Enter or Escape.
 */
type FieldEnd = 'enter' | 'escape' | 'left'

/** The state of a field that takes the place of a button. If a key closed it, the button gets the focus. */
function useInnerField() {
  // One state holds both whether the field is open and how it last closed. It starts as 'closed'
  // and not as 'left' or a key, so no button takes the focus when the tree first appears. After
  // 'left' the focus stays where the user went.
  const [state, setState] = useState<'closed' | 'open' | FieldEnd>('closed')
  return {
    isOpen: state === 'open',
    hadKeys: state === 'enter' || state === 'escape',
    open: () => setState('open'),
    close: (how: FieldEnd) => setState(how),
  }
}

interface InnerFieldProps {
  readonly label: string
  readonly placeholder?: string
  readonly initial: string
  readonly onEnd: (typed: string, how: FieldEnd) => void
}

/** A field inside the editor of a value. Enter and Escape close only this field, not the whole editor. */
function InnerField({ label, placeholder, initial, onEnd }: InnerFieldProps) {
  // `initial` is read only when the field is mounted. Since each opening mounts a new one, text
  // dropped with Escape does not come back.
  const [typed, setTyped] = useState(initial)
  return (
    <Input
      data-inner-field
      autoFocus
      aria-label={label}
      placeholder={placeholder}
      spellCheck={false}
      value={typed}
      onChange={({ target }) => setTyped(target.value)}
      onFocus={({ target }) => target.select()}
      onKeyDown={(event) => {
        // Enter that confirms text from an input method must not close the field.
        if (event.nativeEvent.isComposing) return
        if (event.key !== 'Enter' && event.key !== 'Escape') return
        event.preventDefault()
        onEnd(typed, event.key === 'Enter' ? 'enter' : 'escape')
      }}
      onBlur={() => onEnd(typed, 'left')}
      className="h-5.5 px-1.5 font-mono text-12"
    />
  )
}
