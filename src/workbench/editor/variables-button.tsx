/*
 * Draws a button that opens and closes the variables bar of the active tab and counts the
 * variables in its text. The open flag belongs to the tab, so the button and the bar read the same
 * state.
 */
import { Variable } from 'lucide-react'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { Button } from '../ui/button'
import { setVarsBarOpen } from './query-variables'
import { useTabVariables } from './use-tab-variables'

/** Opens the bar with the values of variables such as :name. Without any there is nothing to open. */
export function VariablesButton() {
  const count = useTabVariables().length
  const { id, isOpen } = useActiveTabSelect((tab) => ({
    id: tab?.id ?? '',
    isOpen: tab?.varsBarOpen === true,
  }))
  // Comes after the hooks, which must run at each render even if nothing is drawn.
  if (count === 0) return null
  return (
    <Button
      type="button"
      variant="ghost"
      size="pill"
      aria-pressed={isOpen}
      title="Values of the variables in this text"
      className="@max-[580px]/actions:px-1.25"
      onClick={() => setVarsBarOpen(id, !isOpen)}
    >
      <Variable />
      <span className="@max-[580px]/actions:sr-only">
        {count === 1 ? '1 variable' : `${count} variables`}
      </span>
    </Button>
  )
}
