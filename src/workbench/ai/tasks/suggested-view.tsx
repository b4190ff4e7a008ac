/*
 * Presents a suggestion from the assistant in one of three forms: a plain explanation, a view to
 * apply, or a WHERE fragment to take elsewhere. A view passes through a small state machine, from
 * idle over applying to applied or failed, and from applied to undone. The snapshot that applying
 * returns is carried in the applied phase, and is what undo restores. Keyboard focus is handed on
 * from phase to phase, because the focused button disappears when the phase changes.
 */
import { Check, FilePlus, Undo2 } from 'lucide-react'
import { useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { watchHand } from '../../base/hand-rests'
import { putSqlInTab } from '../../store/ai/put-sql-in-tab'
import type { ViewSuggestion } from './ask-for-view'
import { describeTableView } from '../../store/ai/views/describe-table-view'
import { applyTableView, restoreTableView } from '../../store/tables/table-view'
import type { TableViewSnapshot } from '../../store/session/agent-card'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import { FieldError } from '../../ui/field-error'
import { ViewChips } from '../view-chips'
import { CopyButton } from '../../ui/copy-button'

export interface SuggestedViewProps {
  tabId: string
  suggestion: ViewSuggestion
  /**
   * Puts the focus on the main button of a view or a WHERE fragment when it first appears.
   */
  takesFocus: boolean
  /**
   * Called on Cancel and after the fragment was opened in the editor, but not after Apply, so that
   * the Undo button stays in reach.
   */
  onDone: () => void
}

/** Shows the view that the assistant suggests. Nothing changes until the user has read it and agrees. */
export function SuggestedView({ tabId, suggestion, takesFocus, onDone }: SuggestedViewProps) {
  const { kind, explanation } = suggestion
  switch (kind) {
    case 'none':
      return <p className="wrap-anywhere text-fg-2">{explanation}</p>
    case 'view':
      return (
        <>
          {explanation && <p className="wrap-anywhere">{explanation}</p>}
          <ViewChips chips={describeTableView(suggestion.view, suggestion.columns)} />
          <Decision
            tabId={tabId}
            view={suggestion.view}
            takesFocus={takesFocus}
            onCancel={onDone}
          />
        </>
      )
    case 'where':
      return (
        <>
          <p className="wrap-anywhere">
            {explanation || 'This needs more than the filter bar can express.'} It is shown as a
            WHERE fragment for you to review.
          </p>
          <CodeBlock className="max-h-44 overflow-y-auto">{suggestion.sql}</CodeBlock>
          <div className="flex gap-1.5">
            <Button
              type="button"
              size="sm"
              autoFocus={takesFocus}
              title="Open as a query in a new tab (does not run it)"
              onClick={() => {
                // The editor gets the full query, while the copy button below gives the condition
                // alone.
                putSqlInTab(useSession.getState(), suggestion.sql)
                onDone()
              }}
            >
              <FilePlus /> Open in editor
            </Button>
            <CopyButton text={suggestion.where}>Copy WHERE</CopyButton>
          </div>
        </>
      )
  }
}

/**
 * What a phase needs is stored in the phase itself, so there is no snapshot to undo with before a
 * view has been applied.
 */
type Phase =
  | { readonly is: 'idle' | 'applying' }
  | {
      readonly is: 'applied'
      readonly before: TableViewSnapshot
      /**
       * Holds the tab's query error after applying, or null if there was none.
       */
      readonly problem: string | null
      readonly takesFocus: boolean
    }
  | { readonly is: 'undone'; readonly takesFocus: boolean }
  | { readonly is: 'failed'; readonly message: string }

function Decision({
  tabId,
  view,
  takesFocus,
  onCancel,
}: {
  tabId: string
  view: Parameters<typeof applyTableView>[3]
  takesFocus: boolean
  onCancel: () => void
}) {
  const [phase, setPhase] = useState<Phase>({ is: 'idle' })
  const { getState: get, setState: set } = useSession

  async function apply() {
    // The button is marked with aria-disabled, which does not stop clicks, so a second click
    // during the wait is turned away here.
    if (phase.is === 'applying') return
    setPhase({ is: 'applying' })
    // Started before the wait, and asked after it whether the Undo button should take the focus.
    const handRests = watchHand()
    try {
      const before = await applyTableView(set, get, tabId, view)
      // The server may refuse a filter, and the old rows are still shown.
      const problem = get().tabs.find(({ id }) => id === tabId)?.queryError ?? null
      // A refused query still counts as applied, since the view's settings have changed and can be
      // undone. The screen then says "Not shown" next to the error.
      setPhase({ is: 'applied', before, problem, takesFocus: handRests() })
    } catch (error) {
      // Reached when applyTableView itself throws. There is no snapshot in that case, so no Undo
      // is offered.
      setPhase({ is: 'failed', message: errorText(error) })
    }
  }

  async function undo(before: TableViewSnapshot) {
    const handRests = watchHand()
    await restoreTableView(set, get, tabId, before)
    setPhase({ is: 'undone', takesFocus: handRests() })
  }

  // Idle and applying share one branch, so the Apply button stays mounted and keeps the focus
  // while the change runs.
  switch (phase.is) {
    case 'idle':
    case 'applying':
      return (
        <div className="flex gap-1.5">
          <Button
            type="button"
            size="sm"
            variant="primary"
            autoFocus={takesFocus}
            aria-disabled={phase.is === 'applying'} // not `disabled`: without the focus, the popover would close
            title="Change this table's view as shown"
            aria-label="Apply this view"
            onClick={() => void apply()}
          >
            <Check /> Apply
          </Button>
          <Button type="button" size="sm" variant="ghost" onClick={onCancel}>
            Cancel
          </Button>
        </div>
      )
    case 'applied':
      return (
        <>
          {phase.problem && <FieldError>{phase.problem}</FieldError>}
          <p className="flex items-center gap-1">
            {phase.problem ? 'Not shown' : 'Applied'} ·
            <Button
              type="button"
              size="sm"
              variant="ghost"
              autoFocus={phase.takesFocus}
              aria-label="Undo this view change"
              onClick={() => void undo(phase.before)}
            >
              <Undo2 /> Undo
            </Button>
          </p>
        </>
      )
    // The negative tabIndex lets code focus the paragraph without adding it to the tab order.
    case 'undone':
      return (
        <p
          ref={phase.takesFocus ? takeFocus : null}
          tabIndex={-1}
          role="status"
          className="outline-none"
        >
          Undone. The previous view is back.
        </p>
      )
    case 'failed':
      return <FieldError>{phase.message}</FieldError>
  }
}

/** Takes over the focus from the Undo button, which has disappeared. */
function takeFocus(line: HTMLElement | null): void {
  // React calls a ref with null when the element goes away, hence the optional call. As a function
  // outside the component it stays the same between renders, so it does not take the focus again
  // on each one.
  line?.focus()
}
