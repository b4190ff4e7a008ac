// What an action is called, for the user on its card and for the model in the history.

import type { AgentActionName } from '../../../../shared/ai/agent-actions'
import type { AgentAction } from '../../../../shared/ai/normalize-action'
import { isOpen, type CardStatus } from '../../session/agent-card'

const MAX_SUBJECT_CHARS = 80
const MAX_REASON_CHARS = 200
const MAX_SQL_CHARS = 2_000

export const ACTION_TITLE: Readonly<Record<AgentActionName, string>> = {
  show_table: 'Show table',
  run_query: 'Run query',
  propose_change: 'Change data',
  open_in_editor: 'Open in editor',
  remember: 'Remember',
  forget: 'Forget',
}

/** What the action acts on, in one line. */
export function actionSubject(action: AgentAction): string {
  switch (action.name) {
    case 'show_table':
      return `${action.schema}.${action.table}`
    case 'remember':
      return clipped(action.text)
    case 'forget':
      return clipped(action.text || action.id)
    case 'run_query':
    case 'propose_change':
    case 'open_in_editor':
      return clipped(/\S.*/.exec(action.sql)?.[0].trimEnd() ?? '')
  }
}

export function actionHistoryLine(
  action: AgentAction,
  status: CardStatus,
  reason: string = '',
): string {
  const subject = action.name === 'show_table' ? ` ${actionSubject(action)}` : ''
  const state = isOpen({ status }) ? 'not answered' : status
  const because = reason.trim() && ` — "${reason.trim().slice(0, MAX_REASON_CHARS)}"`
  return `[${action.name}${subject}: ${state}${because}]${sqlOf(action)}`
}

/** The SQL of an action, or the beginning of a long one. Without it, the model would not know later what ran. */
function sqlOf(action: AgentAction): string {
  if (!('sql' in action)) return ''
  const sql = action.sql.slice(0, MAX_SQL_CHARS)
  return `\n\`\`\`sql\n${sql}${sql.length < action.sql.length ? '…' : ''}\n\`\`\``
}

function clipped(line: string): string {
  return line.length > MAX_SUBJECT_CHARS ? `${line.slice(0, MAX_SUBJECT_CHARS - 1)}…` : line
}
