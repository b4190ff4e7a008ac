// Reads one streamed answer of a chat-completions server: the text as it arrives, and at the end the tools
// that the model wants to call. Servers differ in how they stream calls and failures, and some break off in
// the middle, which must never look like a complete answer.

import { isRecord } from '../../../shared/is-record'
import { logger } from '../../log/logger'

export interface ToolCall {
  readonly id: string
  readonly name: string
  readonly arguments: string // JSON, or what the model takes for it
}

export interface Answer {
  readonly text: string
  readonly calls: readonly ToolCall[]
  readonly finishReason: string | undefined
  readonly reasoningDetails: readonly unknown[]
  /** Parts of it could not be read. */
  readonly hasGaps: boolean
}

/** The server's own account of what went wrong, or our sentence for an answer that just ends. */
class BrokenAnswerError extends Error {
  override readonly name = 'BrokenAnswerError'
}

export async function readAnswer(
  body: AsyncIterable<Uint8Array>,
  onText: (text: string) => void,
): Promise<Answer> {
  const answer = new AnswerInProgress(onText)
  const decoder = new TextDecoder()
  let unread = ''
  try {
    for await (const bytes of body) {
      const lines = decoder.decode(bytes, { stream: true }).split('\n')
      lines[0] = unread + lines[0]! // searched once only: a line may have megabytes
      unread = lines.pop()!
      for (const line of lines) {
        answer.readLine(line)
        if (answer.isDone) return answer.finished()
      }
    }
  } catch (error) {
    if (error instanceof BrokenAnswerError) throw error
    // The connection was lost, which no longer matters when the answer was complete.
  }
  if (!EVENT_LINE.test(unread)) answer.readLine(unread) // an event that was cut is worth nothing
  return answer.finished()
}

const EVENT_LINE = /^(?:data|error|event|id|retry)?:/
const LONGEST_OTHER_TEXT = 2_000 // enough to explain an answer that is from no model server

class AnswerInProgress {
  isDone = false
  readonly #onText: (text: string) => void
  readonly #calls: { index: number; id: string; name: string; arguments: string }[] = []
  readonly #reasoningDetails: unknown[] = []
  #text = ''
  #finishReason: string | undefined
  #hasGaps = false
  #hasEvents = false
  #otherText = '' // what the server sent outside of events

  constructor(onText: (text: string) => void) {
    this.#onText = onText
  }

  readLine(line: string): void {
    if (!EVENT_LINE.test(line)) {
      const room = LONGEST_OTHER_TEXT - this.#otherText.length
      if (room > 0) this.#otherText += `${line.slice(0, room)}\n`
      return
    }
    this.#hasEvents = true
    const colon = line.indexOf(':')
    const field = line.slice(0, colon)
    if (field !== 'data' && field !== 'error') return
    const payload = line.slice(colon + 1).trim()
    if (payload === '[DONE]') this.isDone = true
    else if (field === 'error') throw new BrokenAnswerError(failureInText(payload))
    else if (payload) this.#readPayload(payload)
  }

  #readPayload(payload: string): void {
    let chunk: unknown
    try {
      chunk = JSON.parse(payload)
    } catch {
      // The parser's message is left out, as it quotes the answer.
      logger.warn('[ketrel-ai] could not parse SSE chunk, length', payload.length)
      this.#hasGaps ||= payload.startsWith('{') // any other line only keeps the connection open
      return
    }
    const choice = isRecord(chunk) && Array.isArray(chunk.choices) ? chunk.choices[0] : undefined
    const failure = failureIn(chunk) ?? failureIn(choice)
    if (failure !== undefined) throw new BrokenAnswerError(failure)
    if (isRecord(choice)) this.#readChoice(choice)
  }

  #readChoice({ finish_reason: finishReason, delta }: Record<string, unknown>): void {
    if (finishReason === 'error') throw new BrokenAnswerError('The model stopped with an error.')
    if (typeof finishReason === 'string') this.#finishReason = finishReason
    if (!isRecord(delta)) return
    const { content, tool_calls: calls, reasoning_details: details } = delta
    if (typeof content === 'string' && content) {
      this.#text += content
      this.#onText(content)
    }
    if (Array.isArray(details)) this.#reasoningDetails.push(...details)
    if (Array.isArray(calls)) calls.filter(isRecord).forEach((call) => this.#readCall(call))
  }

  /** A call comes in pieces that share its index. Some servers give every call the same one, or none. */
  #readCall({ index: sentIndex, id, function: sentFunction }: Record<string, unknown>): void {
    const index = typeof sentIndex === 'number' ? sentIndex : 0
    let call = this.#calls.findLast((known) => known.index === index)
    const isAnother = typeof id === 'string' && id !== '' && call?.id && call.id !== id
    if (!call || isAnother) {
      call = { index, id: '', name: '', arguments: '' }
      this.#calls.push(call)
    }
    if (typeof id === 'string' && id) call.id = id
    if (!isRecord(sentFunction)) return
    const { name, arguments: piece } = sentFunction
    if (typeof name === 'string' && name) call.name = name
    if (typeof piece === 'string') call.arguments += piece
  }

  finished(): Answer {
    if (!this.isDone && this.#finishReason === undefined) {
      const said = this.#hasEvents ? '' : failureInText(this.#otherText.trim())
      throw new BrokenAnswerError(
        said
          ? `The server did not answer like a model. It said: ${said}`
          : 'The answer broke off before it was complete. Ask again.',
      )
    }
    return {
      text: this.#text,
      calls: this.#calls
        .toSorted((a, b) => a.index - b.index)
        .map(({ id, name, arguments: args }) => ({ id, name, arguments: args })),
      finishReason: this.#finishReason,
      reasoningDetails: this.#reasoningDetails,
      hasGaps: this.#hasGaps,
    }
  }
}

/** The server's own words in a text that may be JSON, or the title of a whole page; otherwise the text. */
export function failureInText(text: string): string {
  if (/^<(?:!doctype|html|\?xml|head)\b/i.test(text)) {
    return /<title[^<>]*>([^<]*)/i.exec(text)?.[1]?.trim().replace(/\s+/g, ' ') ?? ''
  }
  try {
    const sent: unknown = JSON.parse(text)
    return failureIn(sent) ?? (isRecord(sent) ? wordsOf(sent.message) : undefined) ?? text
  } catch {
    return text
  }
}

/** The message of a record that reports a failure, in any of the forms that servers use. */
function failureIn(sent: unknown): string | undefined {
  if (!isRecord(sent)) return undefined
  const { error, object, message } = sent
  if (object === 'error') return wordsOf(message) ?? JSON.stringify(sent)
  if (error === undefined || error === null) return undefined
  return wordsOf(isRecord(error) ? error.message : error) ?? JSON.stringify(error)
}

function wordsOf(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined
}
