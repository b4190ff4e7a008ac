/*
 * Lists the statements of a script as buttons, each with its number, status, first line and row
 * count or status word. Selection belongs to the parent and changes only through onPick, while the
 * focus position is kept here. Only the button at the cursor can be reached with Tab; the arrow
 * keys, Home and End move the focus from there, and the focus event then updates the cursor.
 */
import { Check, Minus, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { SafeRunStep } from '../../shared/safe-run/safe-run-records'
import { cn } from '../ui/cn'
import { rowsLabel, statementFirstLine } from './review-words'

export interface StatementListProps {
  steps: readonly SafeRunStep[]
  selected: number | undefined // the index of a step
  onPick: (index: number) => void
}

/** The statements of a script and what became of each. The arrow keys move the focus without selecting. */
export function StatementList({ steps, selected, onPick }: StatementListProps) {
  const list = useRef<HTMLOListElement>(null)
  // Remembers which statement was selected when the focus arrived. With 1 selected and the focus
  // on 3 the cursor is 3; once 2 becomes selected, the stored 1 no longer matches and the cursor
  // goes to 2.
  const [focused, setFocused] = useState<{ index: number; selected: number | undefined }>()
  // The cursor is where the focus was last, until another statement is selected.
  const isThere =
    focused?.selected === selected && steps.some((step) => step.index === focused?.index)
  const cursor = isThere ? focused?.index : selected

  // A statement that stopped the script is selected without a click, and may be out of sight.
  useEffect(() => {
    // Only the selected button has the attribute, because the others pass undefined rather than
    // false, which React would write out as "false" and this selector would match. "nearest" does
    // not scroll when the button is already in view.
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' })
  }, [selected])

  function moveFocus(event: KeyboardEvent) {
    // Steps are found by index but moved through by position. Without a cursor the position is -1,
    // and both arrows lead to the first step.
    const position = steps.findIndex(({ index }) => index === cursor)
    const last = steps.length - 1
    // The ends hold instead of wrapping: in a list of 4, ArrowDown at position 3 gives min(3, 4) =
    // 3.
    const next = new Map([
      ['ArrowDown', Math.min(last, position + 1)],
      ['ArrowUp', Math.max(0, position - 1)],
      ['Home', 0],
      ['End', last],
    ]).get(event.key)
    // Compared with undefined because 0 is a valid target. Other keys keep their normal effect, so
    // Enter still presses the button.
    if (next === undefined) return
    event.preventDefault()
    // Relies on exactly one button per step, in the order of the steps.
    list.current?.querySelectorAll('button')[next]?.focus()
  }

  return (
    <ol
      ref={list}
      aria-label="Statements"
      onKeyDown={moveFocus}
      className="max-h-2/5 shrink-0 overflow-y-auto border-b border-line p-1 low:max-h-none low:w-2/5 low:border-r low:border-b-0 low:@max-[460px]/review:w-auto"
    >
      {steps.map((step) => (
        <li key={step.index}>
          <button
            type="button"
            tabIndex={step.index === cursor ? 0 : -1}
            aria-current={step.index === selected || undefined}
            onFocus={() => setFocused({ index: step.index, selected })}
            onClick={() => onPick(step.index)}
            className={cn(
              'flex h-7 w-full items-center gap-2 rounded-sm px-3 text-left outline-none low:px-1.5',
              'hover:bg-hover focus-visible:shadow-focus aria-[current]:bg-selection',
              step.status === 'notRun' && 'text-fg-2',
            )}
          >
            <span className="w-4 text-right text-12 text-fg-2 tabular-nums">{step.index}</span>
            <StatusMark status={step.status} />
            <span
              title={step.statement}
              className="min-w-0 flex-1 truncate font-mono text-12 low:@max-[460px]/review:hidden"
            >
              {statementFirstLine(step.statement)}
            </span>
            <span
              className={cn(
                'shrink-0 text-12 tabular-nums',
                step.status === 'failed' && 'text-danger-text',
              )}
            >
              {step.status === 'done'
                ? rowsLabel(step.affected, step.affectedExact)
                : STATUS_LABEL[step.status]}
            </span>
            <span className="w-16 text-right text-12 text-fg-2 tabular-nums low:hidden">
              {step.status === 'done' && `${Math.round(step.durationMs)} ms`}
            </span>
          </button>
        </li>
      ))}
    </ol>
  )
}

/**
 * A finished step shows its row count in the list, so its word serves only as the icon's
 * accessible name.
 */
const STATUS_LABEL = { done: 'done', failed: 'failed', notRun: 'not run' }

const marks = {
  done: { Icon: Check, tone: 'text-accent' },
  failed: { Icon: TriangleAlert, tone: 'text-danger' },
  notRun: { Icon: Minus, tone: 'text-fg-3' },
}

function StatusMark({ status }: Pick<SafeRunStep, 'status'>) {
  const { Icon, tone } = marks[status]
  // The icon is exposed to screen readers on purpose, as it is the only sign of success for a
  // finished step.
  return <Icon role="img" aria-hidden={false} aria-label={STATUS_LABEL[status]} className={tone} />
}
