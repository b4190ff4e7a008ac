// Starts a chat and answers at once whether its provider is set up; the rest arrives as events. Whatever
// ends the chat, nothing of it stays behind.

import type { AiEvent } from '../../../shared/ai/ai-event'
import type { AiChatRequest } from '../../../shared/ai/chat'
import { errorText } from '../../../shared/errors/error-text'
import type { ShellWindow } from '../../../desktop/desktop-shell'
import { cancelAiChat, cancelPendingActions, inflight } from '../actions/running-chats'
import type { AiChatOptions } from './chat-options'
import type { ChatRun } from './chat-run'
import { resolveLocalAiEndpoint } from './endpoints'
import { pump } from './pump'
import { pumpCli } from './pump-cli'

export type ChatStart =
  { readonly accepted: true } | { readonly accepted: false; readonly reason: string }

/** Starts the chat. One that already runs under the same id is cancelled. */
export function startAiChat(
  window: Pick<ShellWindow, 'isDestroyed' | 'push'> | undefined,
  req: AiChatRequest,
  apiKey: string,
  defaultModel: string,
  options: AiChatOptions,
): ChatStart {
  const reason = missingSetup(options, apiKey)
  if (reason !== undefined) return { accepted: false, reason }
  if (!window || window.isDestroyed) return { accepted: false, reason: 'no renderer window' }

  const { requestId } = req
  cancelAiChat(requestId)
  const handle = new AbortController()
  inflight.set(requestId, handle)
  const { signal } = handle
  const windowGone = () => window.isDestroyed
  const send = (event: AiEvent) => {
    if (!signal.aborted && !windowGone()) window.push('ketrel:ai:event', event)
  }
  const chat = { req, apiKey, defaultModel, options, signal, send, windowGone }
  void run(chat).finally(() => {
    if (inflight.get(requestId) !== handle) return // cancelled, or another one has its id
    inflight.delete(requestId)
    cancelPendingActions(requestId)
  })
  return { accepted: true }
}

/** Returns why the provider cannot be asked, in words for the user. */
function missingSetup(options: AiChatOptions, apiKey: string): string | undefined {
  const { provider, cli, localUrl, localModel } = options
  switch (provider) {
    case 'codex':
    case 'claude-code':
      return cli ? undefined : 'The CLI provider is not set up.'
    case 'local': {
      const address = resolveLocalAiEndpoint(localUrl)
      if (!address.ok) return address.error
      return localModel.trim()
        ? undefined
        : 'No local model set. Enter the model name in Settings, AI.'
    }
    case 'openrouter':
      if (!apiKey.trim()) return 'no OpenRouter API key configured'
      // OpenRouter's list of keys shows each with an ellipsis in the middle, and some users copy that.
      return /^[!-~]+$/.test(apiKey.trim())
        ? undefined
        : 'The OpenRouter API key has characters that no key has. Paste it again in Settings, AI.'
  }
}

async function run(chat: ChatRun): Promise<void> {
  const { req, apiKey, options, send } = chat
  const { provider, cli } = options
  try {
    if (cli && (provider === 'codex' || provider === 'claude-code')) {
      await pumpCli(chat, provider, cli)
    } else {
      await pump(chat)
    }
  } catch (error) {
    const message = withoutKey(errorText(error), apiKey.trim())
    send({ kind: 'error', requestId: req.requestId, message })
  }
}

/** Hides the API key in a server's message, which may quote the request. */
function withoutKey(message: string, apiKey: string): string {
  return apiKey ? message.replaceAll(apiKey, '***') : message
}
