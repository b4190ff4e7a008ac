// What do the live views of channels have in common? The newest message comes first, the oldest are dropped,
// and the application's own notices stand among the messages.

import { PG_LISTEN_SYSTEM_CHANNEL } from '../../../shared/notifications/listen-notify'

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

/** The filter names text of a message: `error`, `channel:orders`, and with `!` what is not to be shown. */
export function matchesTailFilter(channel: string, payload: string, filter: string): boolean {
  const text = filter.trim()
  const isNot = text.startsWith('!')
  const words = text.slice(isNot ? 1 : 0).trimStart()
  if (words === '') return true
  const [prefix = '', field] = /^(channel|payload):\s*/i.exec(words) ?? []
  const wanted = words.slice(prefix.length).toLowerCase()
  const searched = { channel: [channel], payload: [payload] }[field?.toLowerCase() ?? '']
  const matches = (searched ?? [channel, payload]).some((text) =>
    text.toLowerCase().includes(wanted),
  )
  return matches !== isNot
}

/** "09:05:07.042", in local time. */
export function tailTime(timestamp: number): string {
  const time = new Date(timestamp)
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()]
  const milliseconds = String(time.getMilliseconds()).padStart(3, '0')
  return `${clock.map((part) => String(part).padStart(2, '0')).join(':')}.${milliseconds}`
}
