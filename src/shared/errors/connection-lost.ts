// Did the transport to the database die, or did only a statement fail? The first is mended by connecting
// anew, the second is not. Only the worker asks, of its drivers' errors; the others take its word.

import type { Loss } from './loss'

// The value of `fatal` in a worker's error reply.
export const CONNECTION_LOST = 'connection-lost'

const LOST_PREFIX = 'connection lost'
const LOST_ERROR_NAMES = ['connectionerror'] // the OpenSearch client's

const LOST_PATTERNS = [
  // PostgreSQL: the socket died, or the client had already seen it die
  'client has encountered a connection error and is not queryable',
  'connection terminated unexpectedly',
  'connection terminated',
  'server closed the connection unexpectedly',
  'terminating connection due to administrator command',
  'connection reset by peer',
  // Redis
  'connection is closed',
  'stream is not writeable',
  "stream isn't writeable",
  'connection is already closed',
  'max retries per request limit reached',
  'reached the max retries per request limit',
  'command aborted due to connection close',
  'none of startup nodes is available',
  // MySQL
  'connection lost: the server closed the connection',
  'connection is in closed state',
  // HTTP
  'socket hang up',
  'other side closed',
]

// Whole words only: "FileNotFoundException" holds enotfound, and a table `salepipeline` epipe.
const LOST_CODES =
  /\b(econnreset|epipe|econnrefused|econnaborted|etimedout|ehostunreach|enetunreach|enetdown|enotfound|eai_again)\b/

export class ConnectionLostError extends Error {
  override readonly name = 'ConnectionLostError'
  /** The connection broke with a transaction open, so its changes are gone. */
  txnLost?: boolean
  /** It was known to be broken before anything of the request was sent. */
  unsent?: boolean

  get loss(): Loss {
    return this.txnLost || this.unsent ? 'undone' : 'dropped'
  }

  constructor(reason: string, options?: ErrorOptions) {
    const prefixed = reason.toLowerCase().startsWith(LOST_PREFIX)
    super(prefixed ? reason : `${LOST_PREFIX}: ${reason}`, options)
  }
}

/** Returns the message without the words that stand before each reason. */
export function withoutLostPrefix(message: string): string {
  return message.replace(new RegExp(`^${LOST_PREFIX}: `, 'i'), '')
}

/**
 * Runs what a session does before the statement itself. A connection lost here has
 * changed nothing, so the error is marked as unsent.
 */
export async function beforeSending<Outcome>(prepare: () => Promise<Outcome>): Promise<Outcome> {
  try {
    return await prepare()
  } catch (error) {
    if (error instanceof ConnectionLostError) error.unsent = true
    throw error
  }
}

export function isConnectionLostError(thrown: unknown): boolean {
  if (typeof thrown === 'string') return isConnectionLostMessage(thrown)
  if (!(thrown instanceof Error)) return false
  if (thrown instanceof ConnectionLostError) return true
  if (LOST_ERROR_NAMES.includes(thrown.name.toLowerCase())) return true
  const code = 'code' in thrown && typeof thrown.code === 'string' ? thrown.code : undefined
  return isConnectionLostMessage(code) || isConnectionLostMessage(thrown.message)
}

export function isConnectionLostMessage(message: string | undefined): boolean {
  if (!message) return false
  // What a server adds below its message quotes the user's data, which may say anything.
  const text = message.split(/\n(?:DETAIL|HINT|CONTEXT): /, 1)[0]!.toLowerCase()
  return (
    text.startsWith(LOST_PREFIX) ||
    LOST_PATTERNS.some((pattern) => text.includes(pattern)) ||
    LOST_CODES.test(text)
  )
}
