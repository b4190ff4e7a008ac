// A running Codex and the requests that go to and fro between us: one JSON document a line, each answer under the
// id of its question.

import { isRecord } from '../../../../shared/is-record'
import { codexEnvironment } from '../process/agent-environment'
import { startAgentProcess, type AgentEnd } from '../process/agent-process'
import type { LaunchCommand } from '../process/launch-command'
import { parseLine } from '../process/parse-line'
import type { WorkingTime } from '../process/working-time'
import { answerCodexRequest } from './answer-codex-request'

export interface CodexStart {
  readonly launch: LaunchCommand
  readonly cwd: string
  readonly env?: NodeJS.ProcessEnv // beside what every Codex gets
  readonly workingTime: WorkingTime
  readonly onNotification?: (method: string, params: Record<string, unknown>) => void
}

const ANSWER_WITHIN_MS = 30_000

export class CodexServer {
  readonly ended: Promise<AgentEnd>
  /** Whether Codex has ended or could not be started. Requests that were still waiting have failed for that reason. */
  hasEnded = false
  readonly #process
  readonly #waiting = new Map<number, (answer: Record<string, unknown> | Error) => void>()
  readonly #onNotification: CodexStart['onNotification']
  #lastId = 0

  constructor({ launch, cwd, env, workingTime, onNotification }: CodexStart) {
    this.#onNotification = onNotification
    this.#process = startAgentProcess({
      ...launch,
      cwd,
      env: codexEnvironment(env),
      workingTime,
      onLine: (line) => this.#read(line),
    })
    this.ended = this.#process.ended.then((end) => {
      this.hasEnded = true
      for (const settle of [...this.#waiting.values()]) settle(new Error('Codex stopped.'))
      return end
    })
  }

  /** Introduces Ketrel, which Codex wants before any other request. Resolves to what Codex says of itself. */
  async introduce(appVersion: string): Promise<Record<string, unknown>> {
    const clientInfo = { name: 'ketrel', title: 'Ketrel', version: appVersion }
    const params = { clientInfo, capabilities: null }
    const facts = await this.ask('initialize', params, 'initialize failed')
    this.#process.write({ method: 'initialized' })
    return facts
  }

  /** Rejects with what Codex says against it, or with `complaint` when it says nothing. */
  async ask(
    method: string,
    params: Record<string, unknown>,
    complaint = `Codex refused ${method}.`,
  ): Promise<Record<string, unknown>> {
    const id = this.send(method, params)
    const answer = await new Promise<Record<string, unknown>>((resolve, reject) => {
      const tooLate = new Error(`Codex did not answer ${method}. Try again, or update Codex.`)
      const timer = setTimeout(() => settle(tooLate), ANSWER_WITHIN_MS)
      const settle = (answer: Record<string, unknown> | Error) => {
        clearTimeout(timer)
        this.#waiting.delete(id)
        if (answer instanceof Error) reject(answer)
        else resolve(answer)
      }
      if (this.hasEnded) settle(new Error('Codex stopped.'))
      else this.#waiting.set(id, settle)
    })
    const { result, error } = answer
    if (isRecord(error)) throw new Error(textOf(error.message) || complaint)
    return isRecord(result) ? result : {}
  }

  /** Sends a request without waiting for the answer. Returns the request's id. */
  send(method: string, params: Record<string, unknown>): number {
    const id = ++this.#lastId
    this.#process.write({ id, method, params })
    return id
  }

  endInput(): void {
    this.#process.endInput()
  }

  kill(): void {
    this.#process.kill()
  }

  #read(line: string): void {
    const message = parseLine(line)
    if (!message) return
    const { id, method } = message
    const params = isRecord(message.params) ? message.params : {}
    if (typeof method !== 'string') return this.#waiting.get(id as number)?.(message)
    if ((id ?? null) === null) this.#onNotification?.(method, params)
    else this.#process.write({ id, ...answerCodexRequest(method, params) })
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
