import type { EventChannel } from '../shared/bridge/channels'
import type { EventPayloads } from '../shared/bridge/event-payloads'

/** Sends an event to the page. It is lost while no window is open. */
export type PushToPage = <Channel extends EventChannel>(
  channel: Channel,
  ...payload: EventPayloads[Channel]
) => void
