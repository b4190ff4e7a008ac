// Receives NOTIFY on a session of its own while the user works on another: the first LISTEN opens it and
// the last UNLISTEN closes it. It never reconnects by itself, but says when it was cut off.

import type pg from 'pg'
import type { ConnectionConfig } from '../../shared/connections/connection-config'
import {
  isValidListenChannel,
  PG_LISTEN_MAX_CHANNELS,
  PG_LISTEN_SYSTEM_CHANNEL,
  quoteListenChannel,
  type PgNotification,
} from '../../shared/notifications/listen-notify'
import { MessageBatches } from '../message-batches'
import { settledWithin } from '../settled-within'
import { dial, hangUp } from './dial'

/**
 * A payload above this many UTF-8 bytes is shown shortened, with an ellipsis at its end.
 */
const PAYLOAD_MAX_BYTES = 65_536
const ANSWER_TIMEOUT_MS = 5_000

export class PgListener {
  readonly #notifications = new MessageBatches<PgNotification>((count) =>
    ownNotice(
      `${count} notifications were dropped: the channel is faster than the viewer can show.`,
    ),
  )
  /**
   * Holds a channel only after the server has confirmed its LISTEN. When the set is empty after a
   * step, the session is closed.
   */
  readonly #channels = new Set<string>()
  #client: pg.Client | undefined
  /**
   * Settles when the last queued step is over and never rejects, so a failed step doesn't keep the
   * next from running.
   */
  #tail: Promise<unknown> = Promise.resolve()

  constructor(private readonly lastConfig: () => ConnectionConfig | undefined) {}

  set listener(listener: ((notification: PgNotification) => void) | undefined) {
    this.#notifications.listener = listener
  }

  listen(channel: string): Promise<void> {
    return this.#inTurn(async () => {
      if (!isValidListenChannel(channel)) throw new Error('Invalid channel name.')
      if (this.#channels.has(channel)) return
      if (this.#channels.size >= PG_LISTEN_MAX_CHANNELS) {
        throw new Error(`At most ${PG_LISTEN_MAX_CHANNELS} channels can be listened to at once.`)
      }
      try {
        // The field is set only after a successful open, so a failed connect leaves it empty and
        // the next call dials again.
        const client = (this.#client ??= await this.#open())
        await ask(client, `LISTEN ${quoteListenChannel(channel)}`)
        // The session may have been lost while the answer was on its way. Adding the channel then
        // would list it as heard although no session hears it.
        if (client === this.#client) this.#channels.add(channel)
      } finally {
        // Runs after a failure too: a session opened for a first channel that the server refused
        // is closed again, while one that still serves other channels stays.
        if (this.#channels.size === 0) await this.#hangUp()
      }
    })
  }

  unlisten(channel: string): Promise<void> {
    return this.#inTurn(async () => {
      if (!this.#channels.delete(channel)) return
      const client = this.#client
      if (client) await ask(client, `UNLISTEN ${quoteListenChannel(channel)}`).catch(() => {})
      if (this.#channels.size === 0) await this.#hangUp()
    })
  }

  close(): Promise<void> {
    return this.#inTurn(async () => {
      this.#channels.clear()
      this.#notifications.clear()
      await this.#hangUp()
    })
  }

  #inTurn(step: () => Promise<void>): Promise<void> {
    const done = this.#tail.then(step)
    this.#tail = done.catch(() => {})
    return done
  }

  async #open(): Promise<pg.Client> {
    const config = this.lastConfig()
    if (!config) throw new Error('not connected')
    const { client } = await dial(config, 'ketrel-listen')
    client.on('notification', ({ channel, payload = '', processId }) => {
      // A client that was given up may still deliver what was under way.
      if (client !== this.#client) return
      const timestamp = Date.now()
      this.#notifications.add({ channel, payload: shortened(payload), pid: processId, timestamp })
    })
    // One loss can raise both events. The first call of #lose clears the field, so the second
    // finds another client there and returns.
    client.on('error', () => this.#lose(client))
    client.on('end', () => this.#lose(client))
    return client
  }

  async #hangUp(): Promise<void> {
    const client = this.#client
    // Cleared before the closing, so that the end event it causes isn't taken for a lost
    // connection.
    this.#client = undefined
    if (client) await hangUp(client)
  }

  #lose(client: pg.Client): void {
    if (client !== this.#client) return
    this.#client = undefined
    void hangUp(client)
    // With no channel confirmed there is nothing to resume. A listen() under way fails by itself
    // and tells its caller.
    if (this.#channels.size === 0) return
    this.#channels.clear()
    this.#notifications.addNotice(
      ownNotice('The listener connection was lost. Start listening again to resume.'),
    )
  }
}

/** Gives up a line that fell silent. All further steps, and even the next connect, would wait for its answer. */
async function ask(client: pg.Client, sql: string): Promise<void> {
  const answer = client.query(sql)
  // Destroying the stream makes the pending query fail, so the await below rejects instead of
  // waiting forever.
  if (!(await settledWithin(ANSWER_TIMEOUT_MS, answer))) client.connection.stream.destroy()
  await answer
}

function ownNotice(payload: string): PgNotification {
  return { channel: PG_LISTEN_SYSTEM_CHANNEL, payload, pid: 0, timestamp: Date.now() }
}

function shortened(payload: string): string {
  const isLong = Buffer.byteLength(payload) > PAYLOAD_MAX_BYTES
  return isLong ? `${payload.slice(0, PAYLOAD_MAX_BYTES)}…` : payload
}
