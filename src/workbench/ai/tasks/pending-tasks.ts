// Collects the answers to single questions outside the chat until they are complete. They arrive among the events of
// the chat, to which the window listens from its start; so this file is apart from the code that asks the questions.

import type { AiEvent } from '../../../shared/ai/ai-event'

export interface PendingTask {
  text: string // so far
  readonly finish: (text: string) => void
  readonly fail: (error: Error) => void
}

export const pendingTasks = new Map<string, PendingTask>() // by request

/** Whether the event belonged to a task. All others are for the chat. */
export function routeAiTaskEvent(event: AiEvent): boolean {
  const task = pendingTasks.get(event.requestId)
  if (!task) return false
  if (event.kind === 'delta') task.text += event.text
  else if (event.kind === 'done') task.finish(task.text)
  else if (event.kind === 'error') task.fail(new Error(event.message))
  return true
}
