// The messages on the one WebSocket between the page and the application, one binary message each.
// Requests are answered in any order and matched by id; pushes arrive in the order sent.
import { isLoss, type Loss } from '../errors/loss'
import { decode, encode } from '../protocol/encoding'
import type { PgNotice } from '../results/query-result'

export type PageFrame =
  | { kind: 'hello'; token: string } // always the first; anything else before it ends the socket
  | { kind: 'request'; id: number; channel: string; args: unknown[] }
  | { kind: 'oneWay'; channel: string; args: unknown[] }

export type AppFrame =
  | { kind: 'rowsAhead'; id: number; part: number; bytes: Uint8Array } // some rows of the answer, sent before it
  | { kind: 'itemsAhead'; id: number; field: string; items: unknown[] } // the next of a list of the answer
  | { kind: 'answer'; id: number; value: unknown }
  | {
      kind: 'failure'
      id: number
      message: string
      code?: string // by which errors are told apart: ours, the server's or the system's
      editIndex?: number // which of a batch of edits failed
      byRoutine?: true // a trigger or a routine of the database wrote the message
      onlyReads?: true // the server takes no changes
      loss?: Loss
      notices?: readonly PgNotice[] // which the server sent before
    }
  | { kind: 'push'; channel: string; payload: [] | [unknown] }

export type Frame = PageFrame | AppFrame

export function encodeFrame(frame: Frame): Uint8Array<ArrayBuffer> {
  return encode(frame)
}

/** Throws when the bytes are no frame, so that a stranger on the socket is noticed at once. */
export function decodeFrame(bytes: Uint8Array): Frame {
  const frame = decode(bytes)
  if (!isFrame(frame)) throw new Error('These bytes are no message of the bridge.')
  return frame
}

function isFrame(value: unknown): value is Frame {
  if (typeof value !== 'object' || value === null) return false
  const frame = value as Record<string, unknown>
  switch (frame.kind) {
    case 'hello':
      return typeof frame.token === 'string'
    case 'request':
      return isId(frame.id) && typeof frame.channel === 'string' && Array.isArray(frame.args)
    case 'oneWay':
      return typeof frame.channel === 'string' && Array.isArray(frame.args)
    case 'answer':
      return isId(frame.id)
    case 'rowsAhead':
      return isId(frame.id) && isId(frame.part) && frame.bytes instanceof Uint8Array
    case 'itemsAhead':
      return isId(frame.id) && typeof frame.field === 'string' && Array.isArray(frame.items)
    case 'failure':
      return (
        isId(frame.id) &&
        typeof frame.message === 'string' &&
        (frame.code === undefined || typeof frame.code === 'string') &&
        (frame.editIndex === undefined || typeof frame.editIndex === 'number') &&
        (frame.byRoutine === undefined || frame.byRoutine === true) &&
        (frame.onlyReads === undefined || frame.onlyReads === true) &&
        (frame.loss === undefined || isLoss(frame.loss)) &&
        (frame.notices === undefined || Array.isArray(frame.notices))
      )
    case 'push':
      return typeof frame.channel === 'string' && Array.isArray(frame.payload)
    default:
      return false
  }
}

function isId(value: unknown): value is number {
  return Number.isSafeInteger(value)
}
