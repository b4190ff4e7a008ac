// Runs the tools of outside AI clients. Every call, a refused one included, leaves one row in the audit log.

import { errorText } from '../../../shared/errors/error-text'
import type { McpHandlerParts } from '../protocol/mcp-handler'
import { errorResult, textResult, type McpToolResult } from '../protocol/tool'
import { proposalAnswer, proposalTools, type ShownProposal } from './proposal-tools'
import { readTools } from './read-tools'
import type { AuditedCall, AuditedOutcome, ToolCall, ToolServices } from './tool-call'
import type { McpToolName } from './tool-definitions'
import { ToolRefusal } from './tool-refusal'

type Tool = (call: ToolCall) => string | ShownProposal | Promise<string>

export function createToolCaller(services: ToolServices): McpHandlerParts['callTool'] {
  const tools: Record<McpToolName, Tool> = { ...readTools(services), ...proposalTools(services) }

  return async (name, args, context) => {
    const startedAt = Date.now()
    const audited: AuditedCall = {}
    const call = { ...context, args, audited }
    const audit = (outcome: AuditedOutcome['outcome'], error?: string) => {
      const durationMs = Date.now() - startedAt
      services.audit({ ...audited, client: context.client, tool: name, outcome, error, durationMs })
    }

    let answer: string | ShownProposal
    try {
      answer = await tools[name as McpToolName](call)
    } catch (error) {
      if (error instanceof ToolRefusal) audit(error.outcome, error.reason)
      else audit('error', errorText(error))
      return refusalResult(error)
    }
    audit('ok') // a proposal is news now, not once the user has answered it
    if (typeof answer === 'string') return textResult(answer)
    return proposalAnswer(services.proposals, answer.proposalId, call).then(
      textResult,
      refusalResult,
    )
  }
}

function refusalResult(error: unknown): McpToolResult {
  if (error instanceof ToolRefusal) return errorResult(error.message)
  throw error
}
