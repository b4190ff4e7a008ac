// Asks the user, through the page, whether an SSH server is the one they mean. No answer is a no.

import { randomUUID } from 'node:crypto'
import { HOST_KEY_PROMPT_TIMEOUT_MS } from '../../shared/connections/host-key'
import type { MainWindow } from '../window/main-window'
import type { HostKeyQuestion } from './connection-services'

export class HostKeyQuestions {
  readonly #waiting = new Map<string, (accepted: boolean) => void>()

  constructor(private readonly window: Pick<MainWindow, 'current' | 'push'>) {}

  readonly ask = (question: HostKeyQuestion): Promise<boolean> => {
    if (!this.window.current) return Promise.resolve(false)
    const requestId = randomUUID()
    return new Promise((resolve) => {
      const timer = setTimeout(() => this.answer(requestId, false), HOST_KEY_PROMPT_TIMEOUT_MS)
      this.#waiting.set(requestId, (accepted) => {
        clearTimeout(timer)
        resolve(accepted)
      })
      this.window.push('ketrel:ssh:hostKeyPrompt', { requestId, ...question })
    })
  }

  /** Does nothing for a question that is not open any more. */
  answer(requestId: string, accepted: boolean): void {
    const settle = this.#waiting.get(requestId)
    this.#waiting.delete(requestId)
    settle?.(accepted)
  }
}
