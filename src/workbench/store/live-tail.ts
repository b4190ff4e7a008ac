// What the live views of channels have in common: the newest message stands first, the oldest are dropped, and
// the application's own notices stand among the messages.

import { PG_LISTEN_SYSTEM_CHANNEL } from '../../shared/notifications/listen-notify'

export const TAIL_SYSTEM_CHANNEL = PG_LISTEN_SYSTEM_CHANNEL
export const TAIL_MAX_MESSAGES = 2_000

/** `arrived` is in the order of arrival. */
export function pushCapped<Row>(
  rows: readonly Row[],
  arrived: readonly Row[],
  cap = TAIL_MAX_MESSAGES,
): { rows: readonly Row[]; dropped: number } {
  const all = [...arrived.toReversed(), ...rows]
  return { rows: all.slice(0, cap), dropped: Math.max(0, all.length - cap) }
}

/** How many messages the worker left out, when this is its notice of that. */
export function droppedFromNotice(channel: string, text: string): number {
  if (channel !== TAIL_SYSTEM_CHANNEL) return 0
  const [, count = '0'] = /^([\d,]+) (?:messages|notifications) were dropped/.exec(text) ?? []
  return Number(count.replaceAll(',', ''))
}
