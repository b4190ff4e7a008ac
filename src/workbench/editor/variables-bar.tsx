/*
 * Shows a form with one field for each variable in the text of the active tab, and starts the run
 * that was asked for when it is submitted. The tab itself holds whether the bar is open, the
 * message to show and the kind of run. After each render an effect compares these with what it saw
 * before, to decide whether a field takes the focus. Submitting marks the variables as reviewed,
 * shows the editor and then starts the run.
 */
import { Play, X } from 'lucide-react'
import { useLayoutEffect, useRef, type FormEvent } from 'react'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import type { VariablesAskedFor } from '../store/session/workbench-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'
import { explainStatement } from './explain-statement'
import { markVarsReviewed, setVarsBarOpen } from './query-variables'
import { useTabVariables } from './use-tab-variables'
import { VariableField } from './variable-field'
import { VariablesPreview } from './variables-preview'

/** Asks for the values of the variables in the text before they are sent to the server. */
export function VariablesBar() {
  const names = useTabVariables()
  const { id, isOpen, attention, askedFor } = useActiveTabSelect((tab) => ({
    id: tab?.id ?? '',
    isOpen: tab?.varsBarOpen === true,
    attention: tab?.varsAttention,
    askedFor: tab?.varsAskedFor,
  }))
  const form = useRef<HTMLFormElement>(null)
  // The tab may have its bar open while its text has no variables; then nothing is drawn, but the
  // flag stays.
  const isShown = isOpen && names.length > 0

  // Only a bar that was just asked for takes the focus: one that appears because a variable is being
  // typed, or with its tab, would take the rest of the word.
  const seen = useRef({ id, isOpen, attention, askedFor })
  // Kept between renders, because the request may come before the names do: a long text is
  // searched late. The wish then waits until there are fields.
  const wantsFocus = useRef(false)
  // Without a dependency list this runs after each render, so `seen` always holds the state of the
  // render before. It stands above the early return because hooks must run in the same order each
  // time.
  useLayoutEffect(() => {
    const before = seen.current
    seen.current = { id, isOpen, attention, askedFor }
    // Another tab or a closed bar drops the wish. Going from tab a to tab b, whose bar is open,
    // moves no focus.
    if (before.id !== id || !isOpen) wantsFocus.current = false
    else if (
      !before.isOpen ||
      (attention && attention !== before.attention) ||
      (askedFor && askedFor !== before.askedFor)
    ) {
      wantsFocus.current = true
    }
    if (!isShown || !wantsFocus.current) return
    wantsFocus.current = false
    const fields = [...(form.current?.querySelectorAll('input') ?? [])]
    // The first field that is empty or invalid, else the first of all: with the values 5, nothing
    // and 7 it is the second. If each variable is NULL there may be no input at all.
    const first =
      fields.find(({ value, ariaInvalid }) => value === '' || ariaInvalid === 'true') ?? fields[0]
    first?.focus()
  })

  if (!isShown) return null

  function run(event: FormEvent) {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    markVarsReviewed(id)
    useWorkbench.getState().showEditor() // its keys can cancel the run that now begins
    const { runSafeRun, runQuery } = useSession.getState()
    // A plan and a safe run have their own commands. Any other request is handed to `runQuery` as
    // it is, undefined if there was none.
    if (askedFor?.as === 'plan') explainStatement()
    else void (askedFor?.as === 'safeRun' ? runSafeRun() : runQuery(askedFor))
  }

  function close() {
    setVarsBarOpen(id, false)
    useWorkbench.getState().showEditor()
  }

  return (
    <form
      ref={form}
      aria-label="Variables"
      onSubmit={run}
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented) return // Escape has closed a list of kinds
        // Keeps this Escape from handlers further out, as it is used up by closing the bar.
        event.stopPropagation()
        close()
      }}
      className="flex max-h-40 shrink-0 items-start gap-2 overflow-y-auto border-b border-line bg-surface px-2 py-1.25"
    >
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-4 gap-y-1.5">
        {names.map((name) => (
          <VariableField key={name} tabId={id} name={name} />
        ))}
        {attention && (
          <span role="alert" className="text-12 text-danger-text">
            {attention}
          </span>
        )}
        <VariablesPreview />
      </div>
      <Button type="submit" size="sm">
        <Play className="fill-accent text-accent" />
        {submitLabel(askedFor)}
      </Button>
      <IconButton variant="plain" label="Close variables" onClick={close}>
        <X />
      </IconButton>
    </form>
  )
}

/**
 * Follows the same cases as `run`, so the button names what it will start; without a request it
 * says Run.
 */
function submitLabel(askedFor: VariablesAskedFor | undefined): string {
  if (askedFor?.as === 'plan') return 'Explain'
  if (askedFor?.as === 'safeRun') return 'Safe Run'
  return askedFor?.mode === 'buffer' ? 'Run all' : 'Run'
}
