// Who in the page listens to which event.

import { eventChannels } from '../shared/bridge/channels'
import type { KetrelEvents } from '../shared/bridge/ketrel-api'

type Listener = (...payload: unknown[]) => void

export class EventListeners {
  readonly #listeners = new Map<string, Set<{ handler: Listener }>>(
    eventChannels.map((channel) => [channel, new Set()]),
  )

  /** The same handler may be registered more than once; each registration ends by itself. */
  readonly on = ((channel: string, handler: Listener) => {
    const listeners = this.#listeners.get(channel)
    if (!listeners) throw new Error(`unknown event channel: ${channel}`)
    const registration = { handler }
    listeners.add(registration)
    return () => void listeners.delete(registration)
  }) as KetrelEvents['on']

  /** A listener that fails keeps the event from no other. */
  tell(channel: string, payload: unknown[]): void {
    const listeners = this.#listeners.get(channel)
    for (const registration of [...(listeners ?? [])]) {
      if (!listeners?.has(registration)) continue // ended by a listener before it
      try {
        registration.handler(...payload)
      } catch (error) {
        reportError(error)
      }
    }
  }
}
