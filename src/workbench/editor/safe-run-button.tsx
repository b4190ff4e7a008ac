import { ShieldCheck } from 'lucide-react'
import { engineCaps } from '../../shared/engines/engine-caps'
import { runCommand } from '../commands/run-command'
import { shortcut } from '../ui/shortcut'
import { useRunRefusal } from './run-refusal'
import type { Session } from '../store/session/session'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { safeRunPending } from '../store/session/safe-run-state'

/** Tries the statement in a transaction and shows what it changes, before anything is saved. */
export function SafeRunButton() {
  const isOffered = useSession((session) => engineCaps(session.activeConfig?.engine).safeRun)
  const refusalOfText = useRunRefusal()
  const refusal = useSession(safeRunRefusal) ?? refusalOfText
  if (!isOffered) return null
  return (
    <Button
      type="button"
      size="pill"
      variant="ghost"
      disabled={refusal !== undefined}
      title={
        refusal ?? `Run inside a transaction and review the rows first (${shortcut('safeRun')})`
      }
      className="@max-[384px]/actions:px-1.25"
      onClick={() => runCommand('safeRun')}
    >
      <ShieldCheck />
      <span className="@max-[384px]/actions:sr-only">Safe Run</span>
    </Button>
  )
}

function safeRunRefusal(session: Session): string | undefined {
  if (session.activeConfig?.readOnly) return 'Safe Run is not available on a read-only connection'
  if (safeRunPending(session.safeRun)) return 'A Safe Run is waiting for your decision.'
  return undefined
}
