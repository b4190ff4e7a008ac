// Which part of the application answers a page's request? One handler a channel.
import type { PageRequests, PageSender, RequestHandler } from '../desktop-shell'
import { shellLog } from '../shell-log'

export class RequestTable implements PageRequests {
  readonly #handlers = new Map<string, RequestHandler>()
  readonly #listeners = new Map<string, RequestHandler[]>()

  handle(channel: string, handler: RequestHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`${channel} has two handlers.`)
    this.#handlers.set(channel, handler)
  }

  on(channel: string, listener: RequestHandler): void {
    this.#listeners.set(channel, [...(this.#listeners.get(channel) ?? []), listener])
  }

  async answer(sender: PageSender, channel: string, args: unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel)
    if (!handler) throw new Error(`Nothing answers ${channel}.`)
    return await handler(sender, ...args)
  }

  tell(sender: PageSender, channel: string, args: unknown[]): void {
    for (const listener of this.#listeners.get(channel) ?? []) {
      try {
        listener(sender, ...args)
      } catch (error) {
        shellLog.error(`[ketrel] ${channel}:`, error)
      }
    }
  }
}
