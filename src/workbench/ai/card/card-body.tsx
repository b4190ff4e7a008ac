/*
 * Shows the content of a proposed action in the form that suits its kind: chips for a table view,
 * a scrolling block for SQL, an editable field for a new note. While the card is pending, a hint
 * adds what approving will do. SQL and summaries pass through showHiddenText on their way to the
 * screen, while the action itself keeps the original text. Edits to a note go to the session and
 * come back through the card.
 */
import { MEMORY_MAX_CHARS } from '../../../shared/ai/check-memory-text'
import { lastingCall } from '../../../shared/sql/lasting-calls'
import type { AgentCard } from '../../store/session/agent-card'
import { describeTableView } from '../../store/ai/views/describe-table-view'
import { useSession } from '../../store/use-session'
import { cn } from '../../ui/cn'
import { CodeBlock } from '../../ui/code-block'
import { FieldError } from '../../ui/field-error'
import { Hint } from '../../ui/hint'
import { TextArea } from '../../ui/text-area'
import { ViewChips } from '../view-chips'
import { showHiddenText } from './show-hidden-text'

/** All that the user has to read before deciding. */
export function CardBody({ card }: { card: AgentCard }) {
  const { action, status } = card
  // Becomes false once the card is answered, which React draws as nothing, so the promises about
  // approving disappear with the choice.
  const hint = status === 'pending' && <PendingHint card={card} />
  switch (action.name) {
    case 'show_table':
      return <View card={card} />
    case 'run_query':
    case 'open_in_editor':
      return (
        <>
          <Sql>{action.sql}</Sql>
          {hint}
        </>
      )
    case 'propose_change':
      return (
        <>
          {action.summary && <p className="wrap-anywhere">{showHiddenText(action.summary)}</p>}
          <Sql>{action.sql}</Sql>
          {hint}
        </>
      )
    case 'remember':
      // The user's edit wins over the proposed text. An edit that empties the note is kept as an
      // empty string, because ?? falls back just for null and undefined.
      return <NoteField card={card} text={card.memoryText ?? action.text} />
    case 'forget':
      // Here an empty text does fall back to the id, so the block is not left blank.
      return (
        <>
          <CodeBlock className="font-sans">{action.text || action.id}</CodeBlock>
          {hint}
        </>
      )
  }
}

function PendingHint({ card: { action, sandboxed, mode } }: { card: AgentCard }) {
  switch (action.name) {
    case 'run_query':
      return sandboxed ? (
        <Hint>Runs in a read-only session: it cannot change data.</Hint>
      ) : (
        <Hint>
          Not sandboxed on this engine: it runs as written. It was checked for writes, but approve
          only what you have read.
        </Hint>
      )
    case 'propose_change': {
      // The same test on mode picks the approve button's label in the choices, so hint and button
      // have to change together.
      if (mode !== 'preview') return <Hint>No preview for this statement. Approving runs it.</Hint>
      // Gives the name of a call whose effect outlasts a rollback, or null. With a name, the usual
      // promise that nothing is committed would mislead, so the hint names the call instead.
      const lasting = lastingCall(action.sql)
      return lasting === null ? (
        <Hint>Approve to preview it with Safe Run. Nothing is committed until you commit it.</Hint>
      ) : (
        <Hint>
          Even the preview carries out {lasting}(), which Roll back does not undo. Approve only what
          you have read.
        </Hint>
      )
    }
    case 'open_in_editor':
      return <Hint>Opens in a new tab. It is not run.</Hint>
    case 'forget':
      return <Hint>The assistant thinks this note is wrong or out of date.</Hint>
    case 'show_table':
    // A note has its own hint inside NoteField, and a table view needs none.
    case 'remember':
      return null
  }
}

/** Long statements scroll, with the keyboard too. */
function Sql({ children }: { children: string }) {
  // The tabIndex lets the block take the focus, without which the arrow keys could not scroll a
  // statement taller than the box.
  return (
    <CodeBlock
      tabIndex={0}
      aria-label="SQL"
      className="max-h-44 overflow-y-auto outline-none focus-visible:shadow-focus"
    >
      {showHiddenText(children)}
    </CodeBlock>
  )
}

function View({ card: { view, viewColumns } }: { card: AgentCard }) {
  // A card without a view and a view that yields no chips end in the same hint, since neither
  // changes how the table opens.
  const chips = view ? describeTableView(view, viewColumns) : []
  return chips.length > 0 ? <ViewChips chips={chips} /> : <Hint>Opens the table as it is.</Hint>
}

/**
 * The field cuts off at this larger limit, while the counter turns red as soon as MEMORY_MAX_CHARS
 * is passed.
 */
const MAX_TYPED_CHARS = MEMORY_MAX_CHARS * 4 // a long text can be pasted and then shortened

function NoteField({ card: { id, status, note }, text }: { card: AgentCard; text: string }) {
  // After the decision the field stays readable but locked, and the counter and hints go.
  const isPending = status === 'pending'
  // The field is controlled: each keystroke goes to the session under the card's id, and the new
  // text returns as the text prop. On a pending card, note holds what is wrong with the text, so
  // it marks the field invalid and appears below it.
  const editNote = useSession((session) => session.aiEditMemoryAction)
  return (
    <>
      <TextArea
        rows={3}
        aria-label="Note to remember (you can edit it)"
        aria-invalid={isPending && note !== undefined ? true : undefined}
        value={text}
        readOnly={!isPending}
        maxLength={MAX_TYPED_CHARS}
        onChange={(event) => editNote(id, event.target.value)}
        className="resize-y font-sans text-13"
      />
      {isPending && (
        <div className="flex items-start gap-2">
          <Hint className="flex-1">
            Edit it if needed. It is sent with every AI request for this database.
          </Hint>
          <span
            className={cn(
              'text-12 text-fg-2 tabular-nums',
              text.length > MEMORY_MAX_CHARS && 'text-danger-text',
            )}
          >
            {text.length}/{MEMORY_MAX_CHARS}
          </span>
        </div>
      )}
      {isPending && note !== undefined && <FieldError>{note}</FieldError>}
    </>
  )
}
