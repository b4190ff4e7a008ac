/*
 * Shows the statement at the caret with its variables replaced by their values. It is worked out
 * anew at each render from the tab, the carets and the engine, and nothing is drawn if any step
 * yields no result.
 */
import { isSecretVariable } from '../../shared/settings/variable-values'
import { resolveRunTarget, trustedCaret } from '../store/query/run-target'
import { useActiveTabSelect } from '../store/panes/use-active-tab'
import { useSession } from '../store/use-session'
import { useWorkbench } from '../store/use-workbench'
import { inlineVariables, variableProblem } from '../store/variables/bind-variables'

const MOST_SEARCHED = 50_000 // characters, since the text is read again at each key
const MOST_SHOWN = 1_000

/** The statement that "Run" would send, with its values; nothing while one is missing. */
export function VariablesPreview() {
  const engine = useSession((session) => session.activeConfig?.engine)
  const tab = useActiveTabSelect((tab) => tab)
  const carets = useWorkbench((view) => view.carets)
  if (!tab || tab.sql.length > MOST_SEARCHED) return null
  const { sql, varsAskedFor, queryVars = {} } = tab
  const mode = varsAskedFor?.mode ?? 'smart'
  const target = resolveRunTarget(sql, mode, trustedCaret(tab, carets), engine)
  // The check needs the real values, so it comes before the secret ones are masked.
  if (!target || variableProblem(target.sql, queryVars, engine)) return null
  // A masked value gets the mode `text`, whatever its own, since dots are no number or date.
  const shown = Object.entries(queryVars).map(([name, value]) => [
    name,
    isSecretVariable(name) ? { mode: 'text' as const, value: '•••' } : value,
  ])
  const text = inlineVariables(target.sql, Object.fromEntries(shown), engine).trim()
  // An unchanged text means that no variable was replaced, so the preview would only repeat the
  // editor.
  if (text === target.sql.trim()) return null
  return (
    <code
      aria-label="Statement with its values"
      title={text.slice(0, MOST_SHOWN)}
      className="w-full truncate font-mono text-12 text-fg-2 select-text"
    >
      {text.slice(0, MOST_SHOWN).replace(/\s+/g, ' ')}
    </code>
  )
}
