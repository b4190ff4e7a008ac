import { Play, X } from 'lucide-react'
import { useLayoutEffect, useRef, type FormEvent } from 'react'
import { patchTabById } from '../store/patch-tab'
import { useActiveTabSelect } from '../store/use-active-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'
import { markVarsReviewed } from './query-variables'
import { useTabVariables } from './use-tab-variables'
import { VariableField } from './variable-field'

/** Asks for the values of the variables in the text before they are sent to the server. */
export function VariablesBar() {
  const names = useTabVariables()
  const { id, isOpen, attention } = useActiveTabSelect((tab) => ({
    id: tab?.id ?? '',
    isOpen: tab?.varsBarOpen === true,
    attention: tab?.varsAttention,
  }))
  const form = useRef<HTMLFormElement>(null)
  const isShown = isOpen && names.length > 0

  // Only a bar that was just asked for takes the focus: one that appears because a variable is being
  // typed, or with its tab, would take the rest of the word.
  const seen = useRef({ id, isOpen, attention })
  const wantsFocus = useRef(false)
  useLayoutEffect(() => {
    const before = seen.current
    seen.current = { id, isOpen, attention }
    if (before.id !== id || !isOpen) wantsFocus.current = false
    else if (!before.isOpen || (attention && attention !== before.attention)) {
      wantsFocus.current = true
    }
    if (!isShown || !wantsFocus.current) return
    wantsFocus.current = false
    const fields = [...(form.current?.querySelectorAll('input') ?? [])]
    const first = fields.find(({ value }) => value === '') ?? fields[0]
    first?.focus()
  })

  if (!isShown) return null

  function run(event: FormEvent) {
    event.preventDefault()
    markVarsReviewed(id)
    useWorkbench.getState().showEditor() // whose keys can cancel what now begins
    void useSession.getState().runQuery()
  }

  return (
    <form
      ref={form}
      aria-label="Variables"
      onSubmit={run}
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
      </div>
      <Button type="submit" size="sm">
        <Play className="fill-accent text-accent" />
        Run
      </Button>
      <IconButton
        variant="plain"
        label="Close variables"
        onClick={() => patchTabById(useSession.setState, id, { varsBarOpen: false })}
      >
        <X />
      </IconButton>
    </form>
  )
}
