// Brings outside AI clients and this application together: the server as the settings want it, the proposals
// that they still allow, and what is left of every call in the audit log.

import type { McpActivity, McpSetup, McpStatus } from '../../shared/mcp/mcp-status'
import { allowsAccess } from '../../shared/mcp/mcp-access'
import type { AppContext } from '../app-context'
import { logger } from '../log/logger'
import { createProposals } from './proposals/proposals'
import { showProposal } from './proposals/show-proposal'
import { createMcpHandler } from './protocol/mcp-handler'
import { bridgeCommand } from './server/bridge-command'
import { McpService } from './server/mcp-service'
import { bindToolServices, mcpConnections, type ToolSources } from './tools/bind-tool-services'
import { createToolCaller } from './tools/call-tool'
import type { AuditedOutcome } from './tools/tool-call'
import { MCP_INSTRUCTIONS, MCP_TOOLS } from './tools/tool-definitions'

const RECENT_CALLS = 50
const AUDITED_SQL_LENGTH = 2_000

export interface McpHost {
  readonly status: () => Promise<McpStatus>
  readonly token: () => string
  readonly regenerateToken: () => string
  readonly setup: () => McpSetup
  /** Starts, moves or stops the server as the settings now want it. */
  readonly reapply: () => Promise<void>
  /** Withdraws the proposals that are no longer allowed. Called after everything that may take a right away. */
  readonly recheck: () => void
  readonly stop: () => Promise<void>
}

type Parts = ToolSources & Pick<AppContext, 'audit' | 'shell' | 'mainWindow' | 'push'>

/**
 * Builds the parts once and ties them together. The tool services and the proposals are shared by
 * all handlers that the service creates, so a proposal made through one can be asked for through
 * another.
 */
export function createMcpHost(app: Parts): McpHost {
  const { settings, audit, shell } = app
  const log = (message: string) => logger.warn('[ketrel] mcp:', message)
  const recentCalls: McpActivity[] = []
  const services = bindToolServices(app)
  const proposals = createProposals({
    start: (request) => showProposal(request, app),
    redact: services.redact,
  })
  const service = new McpService({
    dataFolder: shell.facts.dataFolder,
    createHandler: () =>
      createMcpHandler({
        version: shell.facts.appVersion,
        instructions: MCP_INSTRUCTIONS,
        tools: MCP_TOOLS,
        callTool: createToolCaller({ ...services, proposals, audit: recordCall }),
        log,
      }),
    log,
  })

  // Notes a call in two places: the short list in memory that the status shows, and the audit log.
  // The list comes first, so it has the call even if the log cannot be written.
  function recordCall(call: AuditedOutcome): void {
    const { client, tool, connection, sql = '', rows, outcome, error, durationMs } = call
    const connectionName = connection?.name
    recentCalls.unshift({
      ts: Date.now(),
      client,
      tool,
      outcome,
      ...(connectionName !== undefined && { connectionName }),
    })
    // The newest call is in front, so this cuts off the oldest: with 50 entries kept, the 51st
    // call pushes out the first.
    recentCalls.splice(RECENT_CALLS)
    // A failed write is logged and goes no further, because the tool call itself must not fail
    // over it.
    try {
      audit.appendAudit({
        connectionId: connection?.id ?? null,
        connectionName: connectionName ?? '',
        dbUser: '', // empty: the database account is not the client's
        statement: `-- MCP: ${client} / ${tool}\n${sql.slice(0, AUDITED_SQL_LENGTH)}`,
        error,
        affectedRows: rows,
        durationMs,
        source: 'mcp',
      })
    } catch (failure) {
      logger.error('[ketrel] mcp audit write failed (non-fatal):', failure)
    }
  }

  return {
    // The list is copied, so the caller does not hold the one that later calls change.
    status: async () => ({ ...(await service.settledState()), activity: [...recentCalls] }),
    token: () => service.token,
    regenerateToken: () => service.regenerateToken(),
    setup: () => bridgeCommand(shell.facts),
    reapply() {
      const { mcpEnabled, mcpPort } = settings.read()
      // The reason applies to all waiting proposals, whatever their connection or kind. Those
      // already approved stay, since they may be running.
      if (!mcpEnabled) proposals.recheck(() => 'Withdrawn: the MCP server was turned off.')
      return service.apply({ enabled: mcpEnabled, port: mcpPort })
    },
    recheck() {
      // The first reason that fits is the one the client reads, and undefined leaves the proposal
      // waiting. A deleted connection has to be ruled out first, because the next check reads its
      // access.
      proposals.recheck((connectionId, kind) => {
        const connection = mcpConnections(app).find(({ id }) => id === connectionId)
        if (!connection) return 'Withdrawn: the connection was deleted.'
        // A change needs the right to propose, while a note needs only the right to read. Lowering
        // a connection from `propose` to `read` thus withdraws its changes and keeps its notes.
        if (!allowsAccess(connection.access, kind === 'change' ? 'propose' : 'read')) {
          return 'Withdrawn: AI tool access to this connection was lowered.'
        }
        // The notes setting is consulted only for notes; a change does not depend on it.
        const hasNotes = kind === 'change' || services.notes(connectionId).state !== 'off'
        return hasNotes ? undefined : 'Withdrawn: notes were turned off.'
      })
    },
    stop: () => service.stop(),
  }
}
