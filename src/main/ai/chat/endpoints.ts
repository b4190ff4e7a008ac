// Where may requests of the assistant go? They carry the schema and sometimes rows, so only to OpenRouter and
// to a model server on this computer.

import { logger } from '../../log/logger'

const OPENROUTER_HOST = 'openrouter.ai'
export const DEFAULT_ENDPOINT = `https://${OPENROUTER_HOST}/api/v1/chat/completions`
export const MODELS_URL = `https://${OPENROUTER_HOST}/api/v1/models`

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']

/** `override` is what KETREL_AI_ENDPOINT says. */
export function resolveAiEndpoint(override: string | undefined): string {
  if (!override) return DEFAULT_ENDPOINT
  if (mayReplaceOpenRouter(override)) return override
  logger.warn(
    `[ketrel-ai] KETREL_AI_ENDPOINT is ignored: only ${OPENROUTER_HOST} and loopback addresses are allowed`,
  )
  return DEFAULT_ENDPOINT
}

/** `override` is what KETREL_AI_MODELS_URL says. */
export function resolveModelsUrl(override: string | undefined): string {
  return override && mayReplaceOpenRouter(override) ? override : MODELS_URL
}

function mayReplaceOpenRouter(address: string): boolean {
  if (!URL.canParse(address)) return false
  const url = new URL(address)
  return isOnThisComputer(url) || (url.protocol === 'https:' && url.host === OPENROUTER_HOST)
}

export function isOnThisComputer({ protocol, hostname }: URL): boolean {
  return LOOPBACK.includes(hostname) && (protocol === 'http:' || protocol === 'https:')
}

type LocalAddress<Name extends string> =
  | ({ readonly ok: true } & Readonly<Record<Name, string>>)
  | { readonly ok: false; readonly error: string }

export function resolveLocalAiEndpoint(localUrl: string): LocalAddress<'endpoint'> {
  const base = localBase(localUrl)
  return base.ok ? { ok: true, endpoint: `${base.base}/chat/completions` } : base
}

export function resolveLocalModelsUrl(localUrl: string): LocalAddress<'url'> {
  const base = localBase(localUrl)
  return base.ok ? { ok: true, url: `${base.base}/models` } : base
}

/** Without the chat's own path, so that an address copied from the server's documentation works as well. */
function localBase(localUrl: string): LocalAddress<'base'> {
  const text = localUrl.trim()
  if (!text) return refusal('No local model URL set. Add it in Settings, AI.')
  if (!URL.canParse(text)) return refusal(`"${text}" is not a valid URL for the local model.`)
  const url = new URL(text)
  if (!isOnThisComputer(url)) {
    return refusal(
      'The local model URL must be http or https on localhost, 127.0.0.1 or [::1]. Nothing was sent.',
    )
  }
  if (url.username || url.password) {
    return refusal('The local model URL must not contain a user name or password.')
  }
  const path = url.pathname.replace(/(?<!\/)\/+$/, '').replace(/\/chat\/completions$/, '')
  return { ok: true, base: url.origin + path }
}

function refusal(error: string) {
  return { ok: false, error } as const
}
