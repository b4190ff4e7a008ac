// Turns what a model proposes into a card, after a look at the workbench as it is now. What cannot be done
// becomes a card that has failed, and the model reads why.

import type { AgentActionName } from '../../../../shared/ai/agent-actions'
import type { AiEvent } from '../../../../shared/ai/ai-event'
import { isAiSchemaAllowed } from '../../../../shared/ai/ai-sharing'
import { agentReadSandboxed } from '../../../../shared/ai/is-agent-read-sql'
import { normalizeAction, type AgentAction } from '../../../../shared/ai/normalize-action'
import { errorText } from '../../../../shared/errors/error-text'
import { safeRunRefusal } from '../../../../shared/sql/plan-safe-run-script'
import type { Session, SessionStore } from '../../session/session'
import { findTable, tableColumns } from '../../tables/table-key'
import { freshId } from '../../session/workbench-tab'
import { streamingTurn } from '../../session/chat-turn'
import { closeNames } from '../views/close-names'
import { mergeHiddenFilterValues } from '../views/hidden-filter-values'
import { validateTableView } from '../views/table-view-check'
import type { AgentCard } from '../../session/agent-card'
import { sendResult, type CardDesk } from './card-desk'
import { connectionRefusal, runRefusal } from './card-refusal'

export type ActionEvent = Extract<AiEvent, { kind: 'action' }>

/** Returns the card if it waits for the user. */
export async function proposeCard(
  store: SessionStore,
  desk: CardDesk,
  { requestId, callId, name, args }: ActionEvent,
): Promise<AgentCard | undefined> {
  // A snapshot from before any waiting, used for the checks below. Whether the request still
  // counts is read afresh from the store each time.
  const session = store.getState()
  const isWanted = () => store.getState().aiRequestId === requestId
  if (!isWanted()) return undefined
  // Set when the answer being written belongs to an outside client. The card then takes its
  // connection from there, otherwise from the chat.
  const origin = streamingTurn(session.aiChat)?.external
  // The client field is left out altogether for the chat's own cards, as other code tells the two
  // kinds apart by whether it is undefined.
  const asked = {
    id: freshId(),
    requestId,
    callId,
    name,
    connectionId: origin?.connectionId ?? session.aiChatConnectionId,
    ...(origin && { client: origin.client }),
  }

  // Adds a card that is already failed and sends its result directly, because settle does nothing
  // for a card that is not open. Returns undefined so that callers can refuse and leave in one
  // statement.
  function refuse(action: AgentAction, note: string): undefined {
    const card: AgentCard = { ...asked, action, status: 'failed', note }
    desk.add(card)
    sendResult(card, 'failed')
  }

  try {
    const checked = normalizeAction(name, args, session.activeConfig?.engine)
    // A failed check yields no action to show, so one is built from the raw arguments.
    if (!checked.ok) return refuse(fallbackAction(name, args), checked.error)
    const { action } = checked
    const card: AgentCard = { ...asked, action, status: 'pending' }
    // The connection is asked first, and its reason wins when both would refuse.
    const refusal = connectionRefusal(card, session) ?? runRefusal(card, session)
    if (refusal !== undefined) return refuse(action, refusal)

    // Awaits nothing but a table's view: an outside proposal may be withdrawn at once, and
    // its card must exist by then.
    const details =
      action.name === 'show_table' ? await viewOf(store, action) : detailsOf(action, session)
    // Loading the view of a table takes time, and the request may have ended by then. No card is
    // added and nothing is sent in that case.
    if (!isWanted()) return undefined
    // A text in place of details is the reason why the view cannot be shown.
    if (typeof details === 'string') return refuse(action, details)
    const complete = { ...card, ...details }
    desk.add(complete)
    return complete
  } catch (error) {
    // The failure of a request that is over concerns nobody, so it leaves no card either.
    if (!isWanted()) return undefined
    const reason = errorText(error).slice(0, MAX_REASON_CHARS)
    return refuse(fallbackAction(name, args), `The app could not show this action: ${reason}`)
  }
}

const MAX_REASON_CHARS = 200

type Details = Pick<AgentCard, 'view' | 'viewColumns' | 'sandboxed' | 'mode' | 'memoryText'>

function detailsOf(
  action: Exclude<AgentAction, { name: 'show_table' }>,
  { activeConfig }: Session,
): Details {
  const engine = activeConfig?.engine ?? 'postgres'
  switch (action.name) {
    case 'run_query':
      // Decided now and kept on the card. On approval, carryOut follows this flag and does not ask
      // the engine again.
      return { sandboxed: agentReadSandboxed(engine) }
    case 'propose_change': {
      // A preview needs both PostgreSQL and a text that Safe Run accepts. A text it refuses, or
      // any other engine, gets mode run and goes through the tab's ordinary run after approval.
      const hasPreview = engine === 'postgres' && safeRunRefusal(action.sql) === null
      return { mode: hasPreview ? 'preview' : 'run' }
    }
    case 'remember':
      // A copy that is kept apart from the action. The text on the card takes precedence over the
      // proposed one when the note is saved.
      return { memoryText: action.text }
    case 'open_in_editor':
    case 'forget':
      return {}
  }
}

/** Returns the view to show on the card, or a text that says why the table has no such view. */
async function viewOf(
  { getState: get }: SessionStore,
  { schema, table, rawView }: Extract<AgentAction, { name: 'show_table' }>,
): Promise<Details | string> {
  const { settings, activeConfig, refreshSchema, ensureSchemaColumns } = get()
  // Whether messages to the model may list names of tables and columns. Without it the texts still
  // say what is wrong, but offer no close names.
  const listNames = isAiSchemaAllowed(activeConfig?.id, settings)
  // Calls get each time, so that the second test sees the refreshed schema and not the one from
  // before.
  const isThere = () => findTable(get().schema, schema, table) !== undefined
  if (!isThere()) await refreshSchema() // the assistant may just have created it
  if (!isThere()) {
    // Looks for similar names within the requested schema only. No schema at all gives an empty
    // list and thus no hint.
    const siblings = get().schema?.tables.filter((other) => other.schema === schema) ?? []
    const names = siblings.map(({ name }) => name)
    const close = listNames ? closeNames(table, names) : []
    const hint = close.length > 0 ? ` Close names: ${close.join(', ')}.` : ''
    return `Table ${schema}.${table} does not exist.${hint}`
  }
  await ensureSchemaColumns(schema)
  // Read after the loading above has finished. An empty list is taken as a failure to load, since
  // the view could not be checked against it.
  const viewColumns = tableColumns(get().schema, schema, table)
  if (viewColumns.length === 0) return `Could not load the columns of ${schema}.${table}.`
  const checked = validateTableView(rawView, viewColumns, { listNames })
  if (!checked.ok) return checked.error
  const { view } = checked
  // Without filters there is nothing to merge with an open tab.
  if (!view.filters) return { view, viewColumns }

  const open = get().tabs.find(
    ({ kind, tableSchema, tableName }) =>
      kind === 'table' && tableSchema === schema && tableName === table,
  )
  // Hands over the filters of a tab that already shows this table, or none if there is no such
  // tab. A merge that fails refuses the card with its error.
  const merged = mergeHiddenFilterValues(view.filters, open?.filters ?? [])
  return merged.ok ? { view: { ...view, filters: merged.filters }, viewColumns } : merged.error
}

/** Builds the action that a refused card shows, from whatever texts the model has sent. */
function fallbackAction(name: AgentActionName, args: Record<string, unknown>): AgentAction {
  // Anything that is not a string becomes an empty text: a schema of 'sales' with a table of 7
  // gives 'sales' and ''. The refused card can therefore be drawn from any arguments.
  const text = (field: string) => (typeof args[field] === 'string' ? args[field] : '')
  switch (name) {
    case 'show_table':
      return { name, schema: text('schema'), table: text('table'), rawView: {} }
    case 'run_query':
    case 'open_in_editor':
      return { name, sql: text('sql') }
    case 'propose_change':
      return { name, sql: text('sql'), summary: text('summary') }
    case 'remember':
      return { name, text: text('text') }
    case 'forget':
      // The text of the note is optional here, so an empty one is stored as undefined.
      return { name, id: text('id'), text: text('text') || undefined }
  }
}
