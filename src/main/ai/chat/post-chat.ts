// Sends one request to a chat-completions server and hands back its answer while it still arrives. Node's own
// fetch would give up on a local model that thinks for more than five minutes, and follow redirects.

import { request as requestHttp, type IncomingMessage } from 'node:http'
import { request as requestHttps } from 'node:https'

export interface ChatPost {
  readonly endpoint: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: string
  readonly signal: AbortSignal
}

export function postChat({ endpoint, headers, body, signal }: ChatPost): Promise<IncomingMessage> {
  const send = endpoint.startsWith('https:') ? requestHttps : requestHttp
  return new Promise((resolve, reject) => {
    // Each request gets a new connection: one that was kept open may have died since the last round.
    send(endpoint, { method: 'POST', headers, signal, agent: false }, resolve)
      .on('error', reject)
      .end(body)
  })
}

/** Returns the beginning of a response that only explains a failure; empty when it cannot be read. */
export async function readBeginning(response: IncomingMessage, maxLength = 2_000): Promise<string> {
  let text = ''
  response.setEncoding('utf8')
  try {
    for await (const part of response) {
      text += part
      if (text.length >= maxLength) break
    }
  } catch {
    // The part that has arrived will do.
  }
  return text.trim().slice(0, maxLength)
}
