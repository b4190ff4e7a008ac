// The tools that change something, which only the user can do: they put a proposal before the user and say how
// it went.

import { isSqlEngine, takesChanges } from '../../../shared/engines/engine-caps'
import type { ProposalKind } from '../proposals/proposal-outcome'
import type { Proposals } from '../proposals/proposals'
import type { McpCall } from '../protocol/mcp-handler'
import { pickConnection, type McpConnection } from './mcp-connections'
import { textArg, type ToolCall, type ToolServices } from './tool-call'
import { ToolRefusal } from './tool-refusal'

const WAIT_MS = 45_000 // below the minute after which clients give a call up

/** A proposal that the user can see now. The call goes on to wait for their answer. */
export interface ShownProposal {
  readonly proposalId: string
}

export function proposalTools(services: ToolServices) {
  const { proposals } = services

  function propose(
    { client }: ToolCall,
    kind: ProposalKind,
    connection: McpConnection,
    args: Record<string, unknown>,
  ): ShownProposal {
    const { id: connectionId, name: connectionName } = connection
    const created = proposals.create({ kind, client, connectionId, connectionName, args })
    if (created.ok) return { proposalId: created.id }
    throw new ToolRefusal(created.note, { outcome: 'denied', reason: 'not shown' })
  }

  return {
    propose_change(call: ToolCall): ShownProposal {
      const { args, audited } = call
      const connection = pickConnection(args.connection, services.connections(), 'propose')
      audited.connection = connection
      const [sql, summary] = [textArg(args, 'sql'), textArg(args, 'summary')]
      audited.sql = sql
      if (sql === '') throw new ToolRefusal('sql is required.', { outcome: 'error' })
      if (!isSqlEngine(connection.engine) || !takesChanges(connection.engine)) {
        const words = `Changes on ${connection.engine} connections are not supported over MCP yet.`
        throw new ToolRefusal(words, { outcome: 'error', reason: 'engine' })
      }
      if (!connection.openInKetrel) {
        const words = `Open ${connection.name} in Ketrel first, then try again.`
        throw new ToolRefusal(words, { outcome: 'denied', reason: 'not open' })
      }
      return propose(call, 'change', connection, { sql, summary })
    },

    remember(call: ToolCall): ShownProposal {
      const { args, audited } = call
      const connection = pickConnection(args.connection, services.connections(), 'read')
      audited.connection = connection
      const text = textArg(args, 'text')
      if (services.notes(connection.id).state === 'off') {
        const words = `Notes are turned off for ${connection.name} in Ketrel.`
        throw new ToolRefusal(words, { outcome: 'denied', reason: 'memory off' })
      }
      const problem = services.noteProblem(connection.id, text)
      if (problem !== undefined) throw new ToolRefusal(problem, { outcome: 'denied' })
      return propose(call, 'remember', connection, { text })
    },

    check_proposal: (call: ToolCall) =>
      proposalAnswer(proposals, textArg(call.args, 'proposal_id'), call),
  }
}

/**
 * Resolves to what the client reads about the proposal, once the user has answered or
 * the call has waited long enough.
 */
export async function proposalAnswer(
  proposals: Pick<Proposals, 'wait'>,
  id: string,
  { signal, waitsForUser }: McpCall,
): Promise<string> {
  waitsForUser()
  const proposal = await proposals.wait(id, WAIT_MS, signal)
  if (!proposal) {
    const words = 'No proposal with that id. It may be older than an hour.'
    throw new ToolRefusal(words, { outcome: 'error' })
  }
  const text = JSON.stringify(proposal)
  if (proposal.status !== 'failed') return text
  throw new ToolRefusal(text, { outcome: 'error', reason: proposal.message })
}
