// How the page's requests reach their handlers: only from our own page, and each with an answer. What a
// handler gets is typed as our page sends it, but the handler still has to validate it.

import type { PageRequests, PageSender } from '../../desktop/desktop-shell'
import { bridgeMethods } from '../../shared/bridge/bridge-methods'
import type { RequestChannel, RequestHandlers } from '../../shared/bridge/ketrel-api'
import { errorInfoOf } from '../../shared/errors/error-info'
import { logger } from '../log/logger'

/** A family answers some channels: `({ … }) satisfies Handlers`. */
export type Handlers = Partial<RequestHandlers<PageSender>>

type AnyHandler = (sender: PageSender, ...args: unknown[]) => unknown

export function registerHandlers(
  requests: PageRequests,
  handlers: Required<Handlers>,
  isAppUrl: (url: string) => boolean,
): void {
  for (const channel of requestChannels()) {
    const answer = handlers[channel] as AnyHandler
    requests.handle(channel, async (sender, ...args) => {
      if (!isAppUrl(sender.url)) {
        const start = sender.url.slice(0, 200)
        logger.warn('[ketrel] blocked IPC from untrusted frame:', channel, start)
        throw new Error(`IPC ${channel} refused: untrusted sender`)
      }
      try {
        return await answer(sender, ...args)
      } catch (error) {
        // The error's message is left out: it may quote a statement, a path or a value.
        const name = error instanceof Error ? error.name : typeof error
        logger.warn(
          '[ketrel] request refused or failed:',
          channel,
          errorInfoOf(error)?.code ?? name,
        )
        throw error
      }
    })
  }
}

function requestChannels(): RequestChannel[] {
  return Object.values(bridgeMethods).flatMap((family) =>
    Object.values(family).flatMap((method) => ('open' in method ? [method.channel] : [])),
  )
}
