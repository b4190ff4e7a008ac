/*
 * Edits an array either as a list with one control per element or as its literal text. The draft
 * literal is the single source for both views: it is parsed on each render, and a change in the
 * list is written back as a whole new literal through onDraft. Only the choice of view is local
 * state. A draft that cannot be parsed is shown as a literal whatever was chosen, so it can still
 * be corrected, and a NULL draft gets a button that starts an array.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import { Button } from '../../ui/button'
import { Hint } from '../../ui/hint'
import { IconButton } from '../../ui/icon-button'
import { Segmented } from '../../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { formatPgArray, parsePgArray } from './array-literal'
import type { EditorBodyProps } from './editor-body'
import { validateScalar } from './scalar-text'
import { arrayElementType } from './type-name'
import { ValueArea } from './value-area'

interface ArrayBodyProps extends EditorBodyProps {
  readonly typeName: string
  /**
   * When given, elements are picked from these instead of typed, except that booleans have their
   * own two choices.
   */
  readonly labels: readonly string[] | undefined
  readonly isTyped: boolean // it opened as the user typed on the cell, and goes on as a text
}

export function ArrayBody({ draft, onDraft, typeName, labels, isTyped }: ArrayBodyProps) {
  // isTyped only sets the first view; later the switch decides. The hook has to stay above the
  // return for NULL, since React needs the same hooks on each render.
  const [isLiteralChosen, setLiteralChosen] = useState(isTyped)
  // NULL and the empty array are different values, so the draft becomes {} only on a click.
  if (draft === null) {
    return (
      <div className="flex items-center justify-between">
        <Hint>The array is NULL.</Hint>
        <Button data-first-focus type="button" size="sm" onClick={() => onDraft('{}')}>
          Start an empty array
        </Button>
      </div>
    )
  }
  const elementType = arrayElementType(typeName)
  const reading = parsePgArray(draft)
  // The choice itself is left alone here. With List chosen, the draft {1,2 is shown as a literal,
  // and {1,2} as a list again.
  const isLiteral = isLiteralChosen || !reading.ok
  const content = reading.ok ? `${reading.elements.length} items` : 'text'
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-center justify-between gap-2">
        <Segmented
          size="sm"
          ariaLabel="Shown as"
          options={[
            { value: 'list', label: 'List' },
            { value: 'literal', label: 'Literal' },
          ]}
          value={isLiteral ? 'literal' : 'list'}
          onChange={(view) => setLiteralChosen(view === 'literal')}
        />
        <span className="truncate text-12 text-fg-2">
          {`${elementType ?? 'unknown'}[] · ${content}`}
        </span>
      </div>
      {isLiteral ? (
        <ValueArea
          data-first-focus
          aria-label="Array literal"
          rows={4}
          value={draft}
          onValue={onDraft}
          className="resize-y"
        />
      ) : (
        <ElementList
          elements={reading.elements}
          onElements={(elements) => onDraft(formatPgArray(elements))}
          elementType={elementType}
          labels={labels}
        />
      )}
    </div>
  )
}

interface ElementListProps {
  readonly elements: readonly (string | null)[]
  readonly onElements: (elements: (string | null)[]) => void
  readonly elementType: string | undefined
  readonly labels: readonly string[] | undefined
}

/**
 * Turns each edit into a new array and passes the whole of it up, leaving the parsed one as it
 * was: removing the second of a, b, c hands over a, c, and c becomes element 2. Rows are keyed by
 * position, so they may hold no state of their own that belongs to an element. NULL elements are
 * not validated. An added element starts as false for booleans, else as the first label, else as
 * an empty text.
 */
function ElementList({ elements, onElements, elementType, labels }: ElementListProps) {
  const isBool = elementType === 'bool' || elementType === 'boolean'
  // The choices for booleans win over any labels.
  const choices = isBool ? ['true', 'false'] : labels
  return (
    <>
      {elements.length > 0 && (
        <ol className="flex flex-col gap-1">
          {elements.map((element, index) => (
            <li key={index} className="flex items-start gap-1">
              <span className="w-6 shrink-0 text-right text-11/6.5 text-fg-3 tabular-nums">
                {index + 1}
              </span>
              <div className="ml-1 min-w-0 flex-1">
                <ElementControl
                  element={element}
                  index={index}
                  onElement={(changed) => onElements(elements.with(index, changed))}
                  choices={choices}
                  fault={
                    element === null ? undefined : validateScalar(elementType, element, labels)
                  }
                />
              </div>
              <Button
                type="button"
                variant="ghost"
                className="h-6.5 px-1.5 font-mono text-11"
                disabled={element === null}
                title={element === null ? 'Already NULL' : 'Make this element NULL'}
                onClick={() => onElements(elements.with(index, null))}
              >
                NULL
              </Button>
              <IconButton
                variant="plain"
                label={`Remove element ${index + 1}`}
                onClick={() => onElements(elements.toSpliced(index, 1))}
              >
                <Trash2 />
              </IconButton>
            </li>
          ))}
        </ol>
      )}
      <Button
        type="button"
        size="sm"
        variant="ghost"
        className="self-start"
        data-first-focus={elements.length === 0 || undefined}
        onClick={() => onElements([...elements, isBool ? 'false' : (labels?.[0] ?? '')])}
      >
        <Plus />
        Add element
      </Button>
    </>
  )
}

interface ElementControlProps {
  readonly element: string | null
  readonly index: number
  readonly onElement: (element: string) => void
  readonly choices: readonly string[] | undefined
  /**
   * Only the text area shows this; it marks the element but does not hold the change back.
   */
  readonly fault: string | undefined
}

/**
 * Picks one of three controls: a button for NULL, a select where there are choices, and otherwise
 * a text area. NULL has to be handled first, because the other two need a string.
 */
function ElementControl({ element, index, onElement, choices, fault }: ElementControlProps) {
  const name = `Element ${index + 1}`
  // React would write false into a data attribute as the text "false"; undefined leaves the
  // attribute out for the other elements.
  const isFirst = index === 0 || undefined
  if (element === null) {
    return (
      <Button
        type="button"
        variant="outline"
        title="NULL element — click to give it a value"
        className="h-6.5 w-full justify-start px-2 font-mono text-null"
        onClick={() => onElement('')}
      >
        NULL
      </Button>
    )
  }
  if (choices) {
    // A value that is not among the choices is offered as well, in front, so that the select can
    // show it: the element t of a boolean array gives t, true, false.
    const offered = choices.includes(element) ? choices : [element, ...choices]
    // The slice takes off the sign that each item's value carries: an empty choice travels as =
    // and comes back as an empty text.
    return (
      <Select value={`=${element}`} onValueChange={(value) => onElement(value.slice(1))}>
        <SelectTrigger data-first-focus={isFirst} aria-label={name} className="font-mono">
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {offered.map((choice) => (
            // With an = in front, since an empty value would mean that nothing is chosen.
            <SelectItem key={choice} value={`=${choice}`}>
              {choice}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    )
  }
  return (
    <ValueArea
      data-first-focus={isFirst}
      rows={1}
      wrap="off"
      aria-label={name}
      aria-invalid={fault !== undefined}
      data-tooltip={fault}
      value={element}
      onValue={onElement}
      className="field-sizing-content max-h-32 min-h-6.5 resize-none py-1"
    />
  )
}
