// PostgreSQL's LISTEN and NOTIFY between the processes: which channels can be listened to, and what a
// notification carries.

import { z } from 'zod'
import { doubleQuoted } from '../sql/double-quoted'

// The worker's own notices stand among the notifications under this name, always with pid 0.
export const PG_LISTEN_SYSTEM_CHANNEL = '(ketrel)'
export const PG_LISTEN_MAX_CHANNELS = 50
// The server refuses a payload of 8000 bytes.
export const PG_NOTIFY_MAX_PAYLOAD_BYTES = 7999

const MAX_CHANNEL_BYTES = 63 // PostgreSQL cuts a longer identifier, which would be another channel

export function isValidListenChannel(channel: string): boolean {
  const holdsControlCharacter = /[\u0000-\u001f\u007f]/.test(channel)
  return channel !== '' && utf8Length(channel) <= MAX_CHANNEL_BYTES && !holdsControlCharacter
}

// The text after LISTEN or UNLISTEN. Unquoted, the server would fold capitals and listen elsewhere
// than pg_notify(name, …) sends.
export function quoteListenChannel(channel: string): string {
  return doubleQuoted(channel)
}

const ListenChannel = z.string().refine(isValidListenChannel, 'invalid channel name')

export const PgListenRequest = z.object({ channel: ListenChannel })
export type PgListenRequest = z.infer<typeof PgListenRequest>

export const PgNotifyRequest = z.object({
  channel: ListenChannel,
  payload: z
    .string()
    .refine((payload) => utf8Length(payload) <= PG_NOTIFY_MAX_PAYLOAD_BYTES, 'payload too large')
    .default(''),
})
export type PgNotifyRequest = z.infer<typeof PgNotifyRequest>

export const PgNotification = z.object({
  channel: z.string(),
  payload: z.string(),
  pid: z.int().min(0),
  timestamp: z.number(), // when the worker received it, milliseconds since the epoch
})
export type PgNotification = z.infer<typeof PgNotification>

function utf8Length(text: string): number {
  return new TextEncoder().encode(text).length
}
