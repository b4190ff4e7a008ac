// The server that answers a chat: OpenRouter or a program on this computer. What goes wrong on the way there
// and back becomes a sentence for the user.

import { countImages } from '../../../shared/ai/chat'
import { errorText } from '../../../shared/errors/error-text'
import { isUnreachable } from '../is-unreachable'
import type { ChatRun } from './chat-run'
import { resolveAiEndpoint, resolveLocalAiEndpoint } from './endpoints'
import { postChat, readBeginning } from './post-chat'
import { failureInText, readAnswer, type Answer } from './read-answer'

export interface ModelServer {
  readonly model: string
  /** Resolves once the answer is complete. `onText` gets the text as it arrives. */
  ask(body: string, onText: (text: string) => void): Promise<Answer>
}

const ENDPOINT = resolveAiEndpoint(process.env.KETREL_AI_ENDPOINT)
const TITLE = 'Ketrel'
const NO_PROJECT_PAGE = 'https://ketrel.invalid'

/** Thrown when the model or its server supports no tools. */
export class ToolsRefusedError extends Error {
  override readonly name = 'ToolsRefusedError'
}

// How Ollama, LM Studio, vLLM and OpenRouter say that a model supports no tools.
const REFUSES_TOOLS =
  /(?:not|n't) support (?:tool|function)|(?:tool|function)s?(?: use| calls?| calling)? (?:is|are) not supported|support tool use|tool[ _]choice/i

export function modelServerOf(chat: ChatRun): ModelServer {
  return chat.options.provider === 'local' ? localServer(chat) : openRouter(chat)
}

function openRouter({ req, apiKey, defaultModel, options, signal }: ChatRun): ModelServer {
  const headers = {
    Authorization: `Bearer ${apiKey.trim()}`,
    'Content-Type': 'application/json',
    'HTTP-Referer': options.projectPage ?? NO_PROJECT_PAGE,
    'X-Title': TITLE,
  }
  return {
    model: req.model?.trim() ? req.model : defaultModel,
    ask: (body, onText) =>
      ask({ endpoint: ENDPOINT, headers, body, signal }, onText, {
        name: 'OpenRouter',
        unreachable: (error) =>
          isUnreachable(error)
            ? 'OpenRouter did not answer. Check that this computer is online, then ask again.'
            : `Could not reach OpenRouter: ${errorText(error)}`,
      }),
  }
}

function localServer({ req, options, signal }: ChatRun): ModelServer {
  const { localUrl, localModel } = options
  const address = resolveLocalAiEndpoint(localUrl)
  if (!address.ok) throw new Error(address.error)
  const headers = { 'Content-Type': 'application/json' }
  const hasImages = req.messages.some(({ content }) => countImages(content) > 0)
  return {
    model: localModel.trim(),
    ask: (body, onText) =>
      ask({ endpoint: address.endpoint, headers, body, signal }, onText, {
        name: 'Local model',
        unreachable: () =>
          `Could not reach the local model at ${localUrl.trim()}. Is Ollama (or LM Studio) running?`,
        hint: hasImages
          ? ' (This message has images. The local model may not support images.)'
          : '',
      }),
  }
}

interface Wording {
  readonly name: string
  readonly unreachable: (error: unknown) => string
  readonly hint?: string
}

async function ask(
  post: Parameters<typeof postChat>[0],
  onText: (text: string) => void,
  { name, unreachable, hint = '' }: Wording,
): Promise<Answer> {
  const response = await postChat(post).catch((error: unknown) => {
    throw new Error(unreachable(error), { cause: error })
  })
  const { statusCode = 0, statusMessage = '' } = response
  if (statusCode >= 200 && statusCode < 300) return readAnswer(response, onText)
  const reason = failureInText(await readBeginning(response)) || statusMessage
  const Failure = REFUSES_TOOLS.test(reason) ? ToolsRefusedError : Error
  throw new Failure(`${name} HTTP ${statusCode}: ${reason}${hint}`)
}
