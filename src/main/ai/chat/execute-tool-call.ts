// Runs what a model asks for and answers it, whatever goes wrong: a read at once, an action once the user has
// decided.

import { AgentActionName } from '../../../shared/ai/agent-actions'
import { errorText } from '../../../shared/errors/error-text'
import { isRecord } from '../../../shared/is-record'
import { runAgentAction } from '../actions/run-agent-action'
import { releasedTexts } from '../released-texts'
import type { AiToolExecutor } from '../tools/tool-executor'
import type { ChatRun } from './chat-run'
import type { ToolCall } from './read-answer'

export type ToolCallContext = Pick<ChatRun, 'send' | 'req' | 'options' | 'signal' | 'windowGone'>

let toolExecutor: AiToolExecutor | undefined

/** Sets the function that reads the databases. Called once at start. */
export function setAiToolExecutor(executor: AiToolExecutor): void {
  toolExecutor = executor
}

/** The JSON text that the model receives. */
export async function executeToolCall(call: ToolCall, context: ToolCallContext): Promise<string> {
  const { options, signal, req } = context
  const args = readArguments(call.arguments)
  const released = releasedTexts(args, options.allowSchema ? req.schema : null)
  try {
    const isAction = AgentActionName.safeParse(call.name).success
    if (isAction) return await runAgentAction({ ...context, call, args, released })
    if (!toolExecutor) return JSON.stringify({ error: 'tools are not available' })
    return await toolExecutor(call.name, args, { guard: options.toolGuard, signal, released })
  } catch (error) {
    return JSON.stringify({ error: errorText(error) })
  }
}

function readArguments(text: string): Record<string, unknown> {
  try {
    const args: unknown = JSON.parse(text)
    return isRecord(args) ? args : {}
  } catch {
    return {}
  }
}
