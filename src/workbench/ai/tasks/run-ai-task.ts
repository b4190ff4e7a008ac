// Asks the assistant one question outside the chat, and waits for the whole answer, which a screen then reads
// and shows as something to review.

import type { AiChatRequest } from '../../../shared/ai/chat'
import { ipc } from '../../base/ipc'
import { useSession } from '../../store/use-session'
import { pendingTasks } from './pending-tasks'

export interface AiTaskRequest {
  readonly task: NonNullable<AiChatRequest['task']>
  readonly prompt: string
  readonly schema?: AiChatRequest['schema']
  readonly signal: AbortSignal // stops the model too
}

export async function runAiTask({
  task,
  prompt,
  schema = null,
  signal,
}: AiTaskRequest): Promise<string> {
  signal.throwIfAborted()
  const requestId = `ai-task-${crypto.randomUUID()}`
  const engine = useSession.getState().activeConfig?.engine ?? 'postgres'
  const messages = [{ role: 'user' as const, content: prompt }]
  let started: Promise<unknown> | undefined
  try {
    return await new Promise<string>((finish, fail) => {
      pendingTasks.set(requestId, { text: '', finish, fail })
      signal.addEventListener('abort', () => fail(signal.reason as Error))
      started = ipc.ai.chat({ requestId, task, engine, schema, messages }).then(({ accepted }) => {
        if (!accepted) fail(new Error(REFUSED)) // does nothing if an error event came first
      }, fail)
    })
  } finally {
    pendingTasks.delete(requestId)
    // Cancels only after the question has arrived: an earlier cancel would find nothing to stop.
    if (signal.aborted) void started?.then(() => ipc.ai.cancel(requestId)).catch(() => {})
  }
}

const REFUSED =
  'The assistant request was rejected. Check Settings, AI: an OpenRouter key, or a local model and its URL.'
