/*
 * Shows one proposed action as a card, found by its id in the session. The body shows what is
 * proposed, and the part below it depends on the status: choices while the card is pending, the
 * outcome afterwards. The card keeps no state of its own, so a decision shows up here once the
 * session's card changes.
 */
import { Bookmark, BookmarkX, FilePlus, Pencil, Play, Table2, type LucideIcon } from 'lucide-react'
import type { AgentActionName } from '../../../shared/ai/agent-actions'
import { connectionLabel } from '../../store/presentation/connection-label'
import { isMemoryAction, type AgentCard } from '../../store/session/agent-card'
import { ACTION_TITLE, actionSubject } from '../../store/ai/actions/action-words'
import { useSession } from '../../store/use-session'
import { CardBody } from './card-body'
import { CardChoices } from './card-choices'
import { CardOutcome } from './card-outcome'

/** An action that the assistant proposes. It waits for the user's decision, and later shows what became of it. */
export function AgentActionCard({ actionId }: { actionId: string }) {
  // An id without a card in the session draws nothing, so a turn may outlive its card.
  const card = useSession((session) => session.aiActions.get(actionId))
  return card ? <Card card={card} /> : null
}

/**
 * The Record type makes the compiler ask for an icon when an action name is added.
 */
const icons: Record<AgentActionName, LucideIcon> = {
  show_table: Table2,
  run_query: Play,
  propose_change: Pencil,
  open_in_editor: FilePlus,
  remember: Bookmark,
  forget: BookmarkX,
}

function Card({ card }: { card: AgentCard }) {
  const { name, action, status, tabId, snapshot } = card
  const Icon = icons[name]
  // A note has no subject line: its title names the connection instead, and the text itself is in
  // the body.
  const isNote = isMemoryAction(action)
  // Called for all cards, since a hook may not depend on a condition, though just the notes use
  // the result.
  const connectionName = useConnectionName(card)
  const title = isNote ? `${ACTION_TITLE[name]} for ${connectionName}` : ACTION_TITLE[name]
  const subject = actionSubject(action)
  // A failed action that left neither a tab nor a snapshot has nothing to show, so the body goes
  // and the error stands alone. If it got as far as either, the body remains.
  const hasDoneNothing = status === 'failed' && !tabId && !snapshot
  return (
    <section
      aria-label={`${title}: ${isNote ? connectionName : subject}`}
      className="flex min-w-0 flex-col gap-2 rounded-md bg-background p-2.5 inset-ring inset-ring-line"
    >
      <header className="flex min-w-0 items-center gap-1.5">
        <Icon className="text-fg-2" />
        <h3 className="truncate font-semibold">{title}</h3>
        {!isNote && (
          <span title={subject} className="min-w-0 flex-1 truncate font-mono text-12 text-fg-2">
            {subject}
          </span>
        )}
      </header>
      {status !== 'cancelled' && !hasDoneNothing && <CardBody card={card} />}
      {status === 'pending' ? (
        <CardChoices card={card} subject={subject} />
      ) : (
        <CardOutcome card={card} subject={subject} />
      )}
    </section>
  )
}

/** Returns the name of the connection that the card is about, which need not be the open one. */
function useConnectionName({ connectionId }: AgentCard): string {
  return useSession(({ activeConfig, savedConnections, settings }) => {
    // The open connection is added because it need not be saved. It also comes first, so its entry
    // wins over a saved one with the same id.
    const known = activeConfig ? [activeConfig, ...savedConnections] : savedConnections
    const connection = known.find(({ id }) => id === connectionId)
    // The label depends on presentation mode, so the name must not be taken from the connection
    // directly.
    return connection ? connectionLabel(settings.presentationMode, connection) : 'this database'
  })
}
