// The channels on which a server reports every change to its keys, and the server setting that turns them on.

export const NOTIFY_SETTING = 'notify-keyspace-events'

const EVENT_CLASSES = [...'g$lshzxetdmn']

/** Whether the pattern stands for all events of one database. */
export function isKeyeventPattern(channel: string): boolean {
  return /^__keyevent@\d+__:\*$/.test(channel)
}

export function eventOfChannel(channel: string): string | null {
  return /^__keyevent@\d+__:(.+)$/s.exec(channel)?.[1] ?? null
}

export function sendsKeyevents(flags: string): boolean {
  return flags.includes('E') && namesClass(flags)
}

/** Returns the flags, with what was missing for events to be sent. */
export function flagsWithKeyevents(flags: string): string {
  const letters = new Set(flags).add('E')
  if (!namesClass(flags)) letters.add('A')
  return [...letters].join('')
}

/** Reads the setting from the reply to CONFIG GET, a list of names and values; null when the server hides it. */
export function notifyFlags(reply: unknown): string | null {
  const list = Array.isArray(reply) ? reply : []
  const value: unknown = list[list.indexOf(NOTIFY_SETTING) + 1]
  return list.includes(NOTIFY_SETTING) && typeof value === 'string' ? value : null
}

function namesClass(flags: string): boolean {
  return flags.includes('A') || EVENT_CLASSES.some((letter) => flags.includes(letter))
}
