// The page's end of the one socket to the application: calls that get one answer each, messages that get
// none, and events in the order they were sent.

import { decodeFrame, encodeFrame, type AppFrame } from '../shared/bridge/wire'
import { withNotices } from '../shared/errors/failure-notices'
import { errorWithLoss } from '../shared/errors/loss'
import { unpackRows, withRowsAhead } from '../shared/results/open-rows'
import type { Row } from '../shared/results/query-result'

const LOST = 'This window lost its connection to the application. Restart Ketrel to go on.'

interface Waiting {
  /**
   * Placed by the part number of each frame, so the order in which the parts arrive does not
   * matter.
   */
  readonly rowsAhead: Row[][]
  readonly listsAhead: Record<string, unknown[]>
  resolve(value: unknown): void
  reject(reason: Error): void
}

export class ApplicationSocket {
  readonly #socket: WebSocket
  readonly #onPush: (channel: string, payload: unknown[]) => void
  readonly #waiting = new Map<number, Waiting>()
  #unsent: Uint8Array<ArrayBuffer>[] = [] // until the socket is open
  #lastId = 0

  constructor(
    socket: WebSocket,
    token: string,
    onPush: (channel: string, payload: unknown[]) => void,
  ) {
    this.#socket = socket
    this.#onPush = onPush
    // The token is first in the queue, so whatever is asked before the socket opens goes out
    // behind it.
    this.#unsent.push(encodeFrame({ kind: 'hello', token }))
    // Without this a browser hands over each message as a Blob, which `#receive` could not read as
    // bytes.
    socket.binaryType = 'arraybuffer'
    socket.addEventListener('open', () => this.#sendUnsent())
    socket.addEventListener('message', ({ data }) => this.#receive(data as ArrayBuffer))
    socket.addEventListener('close', () => this.#rejectWaiting())
  }

  call(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      // Thrown inside the promise's executor, this becomes a rejection, as does a failure to
      // encode. Registering only after the send leaves no entry behind for a refused call, and no
      // answer can come in between, since messages arrive as later events.
      if (!this.#send(encodeFrame({ kind: 'request', id, channel, args }))) throw new Error(LOST)
      this.#waiting.set(id, { resolve, reject, rowsAhead: [], listsAhead: {} })
    })
  }

  /**
   * On a closing or closed socket the message is dropped without a word, as the result of `#send`
   * is ignored.
   */
  tell(channel: string, args: unknown[]): void {
    this.#send(encodeFrame({ kind: 'oneWay', channel, args }))
  }

  #send(bytes: Uint8Array<ArrayBuffer>): boolean {
    // The states count up from connecting (0) over open (1) to closing (2) and closed (3).
    if (this.#socket.readyState > this.#socket.OPEN) return false
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.send(bytes)
    else this.#unsent.push(bytes)
    return true
  }

  #sendUnsent(): void {
    for (const bytes of this.#unsent) this.#socket.send(bytes)
    this.#unsent = []
  }

  #receive(data: ArrayBuffer): void {
    const frame = decodeFrame(new Uint8Array(data)) as AppFrame
    if (frame.kind === 'push') return this.#onPush(frame.channel, frame.payload)
    // Frames for a call that is no longer waiting are dropped.
    const waiting = this.#waiting.get(frame.id)
    if (!waiting) return
    const { rowsAhead, listsAhead, resolve, reject } = waiting
    if (frame.kind === 'rowsAhead') {
      rowsAhead[frame.part] = unpackRows(frame.bytes)
      return
    }
    if (frame.kind === 'itemsAhead') {
      const list = (listsAhead[frame.field] ??= [])
      // One by one, because spreading a very long list into `push` can exceed the engine's limit
      // on arguments.
      for (const item of frame.items) list.push(item)
      return
    }
    // Only an answer or a failure gets here, and either is the last frame of its call.
    this.#waiting.delete(frame.id)
    if (frame.kind === 'failure') {
      const { message, code, editIndex, byRoutine, onlyReads, loss, notices } = frame
      const failure = errorWithLoss(message, loss)
      if (code !== undefined) Object.assign(failure, { code })
      // Compared with undefined, so that an index of 0 is kept.
      if (editIndex !== undefined) Object.assign(failure, { editIndex })
      if (byRoutine) Object.assign(failure, { byRoutine })
      if (onlyReads) Object.assign(failure, { onlyReads })
      return reject(withNotices(failure, notices))
    }
    const value = rowsAhead.length > 0 ? withRowsAhead(frame.value, rowsAhead) : frame.value
    // The lists are put on the decoded value itself, each under its field's name, replacing what
    // the answer holds there.
    resolve(Object.keys(listsAhead).length > 0 ? Object.assign(value as object, listsAhead) : value)
  }

  #rejectWaiting(): void {
    // A waiting request may already have reached the application, so its error is marked as
    // dropped; one refused in `call` was never sent and gets a plain error. Callers' handlers run
    // only after the map is cleared.
    for (const { reject } of this.#waiting.values()) reject(errorWithLoss(LOST, 'dropped'))
    this.#waiting.clear()
  }
}
