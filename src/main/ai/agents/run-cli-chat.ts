// Lets a coding agent on this computer answer a chat. It sees the conversation and the tools of the chat, which it
// calls through us, and nothing of it stays behind.

import { randomUUID } from 'node:crypto'
import { AgentActionName } from '../../../shared/ai/agent-actions'
import { AGENT_NAMES } from '../../../shared/ai/cli-agents'
import { errorText } from '../../../shared/errors/error-text'
import type { CliChat } from '../chat/pump-cli'
import { namesOf } from '../tools/tool-catalog'
import { openAgentFolder } from './agent-folder'
import { failed, type AgentOutcome } from './agent-run'
import { AnswerStream } from './answer-stream'
import { runClaudeCode } from './claude-code/run-claude-code'
import { runCodex } from './codex/run-codex'
import { conversationPrompt } from './conversation-prompt'
import { notInstalled, wroteTooMuch } from './describe-agent-end'
import { findAgent } from './process/find-agent'
import { launchCommand } from './process/launch-command'
import { killPrograms } from './process/program'
import { WorkingTime } from './process/working-time'
import { ToolEndpoint, type LentTools, type ToolLoan } from './tool-endpoint'

/**
 * Tool calls that do not wait for the user count towards this time, as do lending the tools and
 * preparing the launch.
 */
const ANSWER_WITHIN_MS = 10 * 60_000
const CALLS_PER_ROUND = 3

/**
 * Runs that have started and not yet settled. `answer` adds and removes them, and
 * closeCodingAgents waits for them.
 */
const working = new Set<Promise<unknown>>()
let endpoint: ToolEndpoint | undefined // one for all chats

/** Runs the agent and sends the events of its answer, but none once the chat is cancelled. */
export async function runCliChat(chat: CliChat): Promise<void> {
  const { requestId, signal, send } = chat
  // Whatever is thrown becomes a failed outcome, so the chat ends with a message. The signal is
  // checked only afterwards, so an error caused by cancelling is not shown.
  const outcome = await answer(chat).catch((error: unknown) => failed(errorText(error)))
  if (signal.aborted) return
  switch (outcome.state) {
    case 'done':
      return send({ kind: 'done', requestId })
    case 'failed':
      return send({ kind: 'error', requestId, message: outcome.message })
    case 'cancelled':
      return
  }
}

/** Resolves when no coding agent runs any more. Called at quit, after all chats were cancelled. */
export async function closeCodingAgents(): Promise<void> {
  // The endpoint is let go before the wait, so a chat that comes later opens a new one instead of
  // using one that is closing. A run that rejects does not cut the wait short.
  const closing = endpoint?.close()
  endpoint = undefined
  await Promise.allSettled([closing, ...working])
  killPrograms() // agents that were only asked for their version, models or sign-in
}

async function answer(chat: CliChat): Promise<AgentOutcome> {
  const { provider, binaryOverride, signal } = chat
  const found = await findAgent(provider, binaryOverride)
  // The chat may have been cancelled during the search. Nothing has been opened yet, so there is
  // nothing to clean up.
  if (signal.aborted) return { state: 'cancelled' }
  if (!found) {
    return failed(
      binaryOverride.trim()
        ? `${AGENT_NAMES[provider]} was not found at the path set in Settings, AI.`
        : notInstalled(provider),
    )
  }
  // There is no await between the start and the entry in `working`, so closeCodingAgents cannot
  // miss a run that has begun.
  const work = runAgent(chat, found.path)
  working.add(work)
  return work.finally(() => working.delete(work))
}

async function runAgent(chat: CliChat, path: string): Promise<AgentOutcome> {
  const { provider, requestId, tools, appVersion, signal, send } = chat
  const folder = openAgentFolder(chat.userData)
  const workingTime = new WorkingTime(ANSWER_WITHIN_MS)
  const written = new AnswerStream((text) => send({ kind: 'delta', requestId, text }))
  let loan: ToolLoan | undefined
  try {
    if (tools.length > 0) {
      // Chats that run at the same time share the endpoint. Each gets a loan with a token of its
      // own.
      endpoint ??= new ToolEndpoint(appVersion)
      loan = await endpoint.lend(lentTools(chat, workingTime))
    }
    const run = provider === 'codex' ? runCodex : runClaudeCode
    const outcome = await run({
      launch: await launchCommand(path),
      folder: folder.path,
      emptyFolder: folder.empty,
      model: chat.model,
      effort: chat.effort,
      serviceTier: chat.serviceTier,
      system: chat.system,
      ...conversationPrompt(chat.history),
      tools: loan && { url: loan.url, token: loan.token, names: [...namesOf(tools)] },
      onDelta: (text) => written.add(text),
      signal: AbortSignal.any([signal, written.isTooLong]),
      workingTime,
      appVersion,
    })
    return written.isTooLong.aborted ? failed(wroteTooMuch(provider)) : outcome
  } finally {
    // Also reached when the launch or the run throws. Without it the timer would go on and the
    // token would still open the tools of a chat that has ended.
    workingTime.stop()
    loan?.revoke()
  }
}

function lentTools(
  { tools, maxRounds, executeCall, signal: chatSignal }: CliChat,
  workingTime: WorkingTime,
): LentTools {
  const maxCalls = maxRounds * CALLS_PER_ROUND
  let calls = 0
  return {
    tools,
    // The count rises before it is compared: with `maxRounds` 2 the limit is 6, and the seventh
    // call is refused. The refusal is a normal result and not a rejection, so the model can read
    // it and still answer.
    call(name, args, callSignal) {
      if (++calls > maxCalls) return Promise.resolve(TOO_MANY_CALLS)
      const call = { id: `cli-${randomUUID()}`, name, arguments: JSON.stringify(args) }
      // Aborted when the whole chat is cancelled or when this one call is given up.
      const signal = AbortSignal.any([chatSignal, callSignal])
      const execute = () => executeCall(call, signal)
      // The agent actions are the tools that wait for the user, such as `propose_change`. For them
      // the clock stands still until the call settles, even if it fails.
      const waitsForUser = AgentActionName.safeParse(name).success
      return waitsForUser ? workingTime.pauseDuring(execute) : execute()
    },
  }
}

const TOO_MANY_CALLS = JSON.stringify({
  error:
    'rejected: too many tool calls in this chat. Answer the user now with what you already have.',
})
