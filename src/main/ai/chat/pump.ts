// One chat with a model server, from the first request to the last word: streams the text to the page, runs
// the tools that the model calls, and asks again with their results.

import { contentText, type AiChatRequest } from '../../../shared/ai/chat'
import { taskMaxTokens } from '../prompts/task-prompts'
import { namesOf } from '../tools/tool-catalog'
import { buildOpenRouterBody, type ChatMessage } from './chat-body'
import type { ChatRun } from './chat-run'
import { executeToolCall } from './execute-tool-call'
import { modelServerOf, ToolsRefusedError } from './model-server'
import { prepareChat, prepareTalk } from './prepare-chat'
import type { Answer, ToolCall } from './read-answer'

/** Runs the chat to its end. Throws an error whose message is for the user. */
export async function pump(chat: ChatRun): Promise<void> {
  const { req, options, signal, send } = chat
  const { requestId } = req
  let plan = prepareChat(req, options)
  const server = modelServerOf(chat)
  const maxTokens = req.maxTokens ?? (plan.task && taskMaxTokens(plan.task, lengthOf(req)))

  let memory = plan.readMemory()
  let messages: readonly ChatMessage[] = plan.build(memory)
  let hasShownCard = false
  const watched: ChatRun = {
    ...chat,
    send(event) {
      hasShownCard ||= event.kind === 'action'
      send(event)
    },
  }
  for (let round = 0; ; round++) {
    let tools = round < plan.maxRounds ? plan.tools : []
    const ask = () => {
      const body = buildOpenRouterBody({ model: server.model, messages, maxTokens, tools })
      return server.ask(body, (text) => send({ kind: 'delta', requestId, text }))
    }
    const answer = await ask().catch((error: unknown) => {
      if (!(error instanceof ToolsRefusedError) || round > 0 || tools.length === 0) throw error
      plan = prepareTalk(req, options)
      tools = plan.tools
      messages = plan.build(memory)
      return ask()
    })
    signal.throwIfAborted()
    assertComplete(answer)

    const offered = namesOf(tools)
    const calls = answer.calls.filter(({ id, name }) => id && offered.has(name))
    if (calls.length === 0 || answer.finishReason !== 'tool_calls') {
      if (!answer.text.trim() && !hasShownCard) throw new Error(whySilent(answer, tools.length > 0))
      return send({ kind: 'done', requestId })
    }
    messages = [...messages, callingMessage(answer, calls)]
    for (const call of calls) {
      const content = await executeToolCall(call, watched)
      signal.throwIfAborted()
      messages = [...messages, { role: 'tool', tool_call_id: call.id, content }]
    }
    if (answer.text && !answer.text.endsWith('\n')) send({ kind: 'delta', requestId, text: '\n' })

    const current = plan.readMemory()
    if (current !== memory) messages = withSystemMessage(plan.build(current)[0], messages)
    memory = current
  }
}

function lengthOf({ messages }: AiChatRequest): number {
  return messages.reduce((length, { content }) => length + contentText(content).length, 0)
}

/** Throws when a part of the answer is missing, which may be the WHERE of a statement. */
function assertComplete({ hasGaps, finishReason, text }: Answer): void {
  if (hasGaps) throw new Error('A part of the answer could not be read and is missing. Ask again.')
  if (finishReason !== 'length') return
  throw new Error(
    text.trim()
      ? 'The answer is cut off: the model reached its output limit.'
      : 'The model reached its output limit before it wrote an answer. Ask for less, or choose another model.',
  )
}

function whySilent({ calls }: Answer, hadTools: boolean): string {
  const [call] = calls
  const advice = 'Ask again, or choose another model.'
  if (!call) return `The model sent no answer. ${advice}`
  if (!hadTools) return `The model kept calling tools and wrote no answer. ${advice}`
  return `The model called ${call.name || 'a tool'} in a way that Ketrel does not support, and wrote no answer. ${advice}`
}

function callingMessage(
  { text, reasoningDetails }: Answer,
  calls: readonly ToolCall[],
): ChatMessage {
  return {
    role: 'assistant',
    content: text,
    tool_calls: calls.map(({ id, name, arguments: args }) => ({
      id,
      type: 'function',
      function: { name, arguments: args },
    })),
    ...(reasoningDetails.length > 0 && { reasoning_details: reasoningDetails }),
  }
}

/** Replaces the system message, which holds what the model should know, and keeps the rest of the conversation. */
function withSystemMessage(
  first: ChatMessage | undefined,
  messages: readonly ChatMessage[],
): readonly ChatMessage[] {
  const rest = messages[0]?.role === 'system' ? messages.slice(1) : messages
  return first?.role === 'system' ? [first, ...rest] : rest
}
