// What one request of the page turns into: which tools its model gets, what it is told, and how often it may
// call a tool.

import type { AiChatRequest, AiMessage } from '../../../shared/ai/chat'
import { isSqlEngine } from '../../../shared/engines/engine-caps'
import { buildAgentMessages, buildMessages, buildTaskMessages } from '../prompts/build-messages'
import type { AiTask } from '../prompts/task-prompts'
import {
  PROPOSE_CHANGE,
  TOOLS_AGENT,
  TOOLS_MEMORY,
  toolsForEngine,
  type FunctionTool,
} from '../tools/tool-catalog'
import type { AiChatOptions } from './chat-options'
import { MAX_AGENT_TOOL_ROUNDS, MAX_TOOL_ROUNDS } from './limits'

export interface ChatPlan {
  readonly task: AiTask | undefined
  readonly tools: readonly FunctionTool[]
  readonly maxRounds: number
  /** Reads the notes about the database anew, since they can change during the chat. */
  readMemory(): string | undefined
  build(memory: string | undefined): AiMessage[]
}

/** Prepares the request for a model that can call no tools. */
export function prepareTalk(request: AiChatRequest, options: AiChatOptions): ChatPlan {
  return prepareChat({ ...request, agent: false }, { ...options, allowRowData: false })
}

function agentTools({ allowChanges }: AiChatOptions): readonly FunctionTool[] {
  return allowChanges ? TOOLS_AGENT : TOOLS_AGENT.filter((tool) => tool !== PROPOSE_CHANGE)
}

export function prepareChat(request: AiChatRequest, options: AiChatOptions): ChatPlan {
  const { engine, messages } = request
  const task = isSqlEngine(engine) ? request.task : undefined
  const isAgent = request.agent === true && !task && isSqlEngine(engine)
  const rowData = options.allowRowData && !task
  const hasMemoryTools = options.memoryTools !== undefined
  const known = options.allowSchema
    ? request
    : { schema: undefined, context: undefined, engineContext: undefined }

  return {
    task,
    tools: [
      ...(isAgent ? agentTools(options) : []),
      ...(isAgent && hasMemoryTools ? TOOLS_MEMORY : []),
      ...(rowData ? toolsForEngine(engine) : []),
    ],
    maxRounds: isAgent ? MAX_AGENT_TOOL_ROUNDS : MAX_TOOL_ROUNDS,
    readMemory: () => options.memory?.()?.text,
    build(memory) {
      const { schema, context, engineContext } = known
      if (task && isSqlEngine(engine)) {
        return buildTaskMessages(task, engine, messages, schema, memory)
      }
      if (!isAgent) return buildMessages(messages, engine, schema, engineContext, memory)
      return buildAgentMessages(messages, engine, {
        schema,
        context,
        rowData,
        memory,
        memoryTools: hasMemoryTools,
        changes: options.allowChanges,
      })
    },
  }
}
