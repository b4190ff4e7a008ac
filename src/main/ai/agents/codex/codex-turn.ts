// Follows one answer of Codex by the notifications that it sends: the text, how the answer ends, and
// whether our tools can be reached.

import { isRecord } from '../../../../shared/is-record'
import { TOOL_SERVER } from '../agent-run'

export interface TurnEnd {
  readonly status: string // only 'completed' is a success
  readonly error?: string | undefined
  /** Codex acts with a tool that is not ours, and has to be stopped at once. */
  readonly usesOtherTool?: true
}

/** What an answer may consist of besides our tools. Whatever else a newer version brings may act on this computer. */
const HARMLESS_ITEMS = new Set([
  ...['userMessage', 'hookPrompt', 'agentMessage', 'plan', 'reasoning', 'contextCompaction'],
])

export class CodexTurn {
  /** Both ids are known once the conversation has begun. */
  threadId: string | undefined
  turnId: string | undefined
  hasText = false
  readonly ended: Promise<TurnEnd>
  /** Why our tools cannot be reached, or undefined once they can. */
  readonly toolsReady: Promise<string | undefined>
  #end!: (end: TurnEnd) => void
  #toolsAnswer!: (problem: string | undefined) => void
  #lastText = ''
  #hasSpokenSinceStart = false
  readonly #onDelta: (text: string) => void

  constructor(onDelta: (text: string) => void) {
    this.#onDelta = onDelta
    this.ended = new Promise((resolve) => (this.#end = resolve))
    this.toolsReady = new Promise((resolve) => (this.#toolsAnswer = resolve))
  }

  hear(method: string, params: Record<string, unknown>): void {
    if (method === 'mcpServer/startupStatus/updated') return this.#hearOfTools(params)
    if (this.threadId === undefined || params.threadId !== this.threadId) return
    const part = (name: string) => (isRecord(params[name]) ? params[name] : {})
    switch (method) {
      case 'turn/started':
        this.turnId = text(part('turn').id) ?? this.turnId
        return
      case 'item/started':
        if (this.#isOtherTool(part('item'))) return this.#end(OTHER_TOOL)
        if (part('item').type === 'agentMessage') this.#beginMessage()
        return
      case 'item/agentMessage/delta':
        return this.#say(text(params.delta) ?? '')
      case 'item/completed':
        if (this.#isOtherTool(part('item'))) return this.#end(OTHER_TOOL)
        // A short message may arrive whole, without any delta before it.
        if (part('item').type !== 'agentMessage') return
        if (!this.#hasSpokenSinceStart) {
          this.#beginMessage()
          this.#say(text(part('item').text) ?? '')
        }
        this.#hasSpokenSinceStart = false
        return
      case 'error': {
        if (params.willRetry === true) return
        const error = text(part('error').message) ?? 'Codex reported an error.'
        return this.#end({ status: 'broken', error })
      }
      case 'turn/completed': {
        const { status, error } = part('turn')
        const message = isRecord(error) ? text(error.message) : undefined
        return this.#end({ status: text(status) ?? 'completed', error: message })
      }
    }
  }

  #isOtherTool({ type, server }: Record<string, unknown>): boolean {
    if (type === 'mcpToolCall') return server !== TOOL_SERVER
    return !HARMLESS_ITEMS.has(String(type))
  }

  #hearOfTools({ name, status, error }: Record<string, unknown>): void {
    if (name !== TOOL_SERVER) return
    if (status === 'ready') this.#toolsAnswer(undefined)
    if (status === 'failed' || status === 'cancelled') this.#toolsAnswer(text(error) ?? 'failed')
  }

  /** Begins each message on a new line. */
  #beginMessage(): void {
    if (this.#lastText && !this.#lastText.endsWith('\n')) this.#say('\n')
    this.#hasSpokenSinceStart = false
  }

  #say(piece: string): void {
    if (!piece) return
    this.hasText = true
    this.#hasSpokenSinceStart = true
    this.#lastText = piece
    this.#onDelta(piece)
  }
}

const OTHER_TOOL: TurnEnd = {
  status: 'broken',
  error: 'Codex used a tool of its own, so Ketrel stopped it. Update Codex and Ketrel.',
  usesOtherTool: true,
}

function text(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined
}
