// Takes the rows out of what a server sends, and leaves every other message to the client. The client's own
// reader spends most of a large query on making each cell's text by itself, and it ends the process over a
// cell that is longer than a text can be.

import { constants } from 'node:buffer'
import { EventEmitter } from 'node:events'
import type pg from 'pg'

/** In bytes as the server sends them: about 512 MB. */
const LONGEST_ROW = constants.MAX_STRING_LENGTH

const DATA_ROW = 0x44
const HEADER_BYTES = 5 // a letter for the kind, and a length that counts itself
const LONGEST_CUT_ROW = 1_000 // longer texts are quicker decoded than looked through
const NOTHING = Buffer.alloc(0)

/** One row as the server sent it. Its cells become texts only when somebody asks for them. */
export class WireRow {
  constructor(
    readonly length: number,
    readonly bytes: Buffer = NOTHING, // of the chunk or message that holds the row
    private readonly start = 0,
    private readonly chunk?: { latin1?: string },
  ) {}

  get isTooLong(): boolean {
    return this.bytes === NOTHING
  }

  /** Where the row's number of cells stands, followed by the cells. */
  get cellsStart(): number {
    return this.start + HEADER_BYTES
  }

  /** Undefined: too long to be read. */
  get fields(): (string | null)[] | undefined {
    const { bytes, chunk, length } = this
    if (this.isTooLong) return undefined
    const isShort = chunk !== undefined && length <= LONGEST_CUT_ROW
    return readCells(
      bytes,
      this.cellsStart,
      isShort ? (chunk.latin1 ??= bytes.toString('latin1')) : undefined,
    )
  }
}

/** Puts this reader before the client's own. To be called before the client connects. */
export function useWireReader(client: pg.Client): void {
  const connection = client.connection as pg.Connection & {
    attachListeners(stream: EventEmitter): void // called again with the TLS socket, if there is one
  }
  const attachClient = connection.attachListeners.bind(connection)
  connection.attachListeners = (socket) => {
    const others = new EventEmitter()
    attachClient(others)
    const reader = new WireReader(
      (row) => connection.emit('dataRow', row),
      (bytes) => others.emit('data', bytes),
    )
    socket.on('data', (bytes: Buffer) => reader.push(bytes))
  }
}

export class WireReader {
  #header: Buffer = NOTHING // the start of a message header that the last chunk has cut
  #missingBytes = 0 // of a message that began in an earlier chunk
  #takePiece: (piece: Buffer, isLast: boolean) => void = () => {}

  constructor(
    private readonly onRow: (row: WireRow) => void,
    private readonly onOtherBytes: (bytes: Buffer) => void,
    private readonly longestRow = LONGEST_ROW,
  ) {}

  push(chunk: Buffer): void {
    const bytes = this.#header.length > 0 ? Buffer.concat([this.#header, chunk]) : chunk
    const text = {}
    let at = this.#missingBytes > 0 ? this.#goOn(bytes, 0) : 0
    while (at + HEADER_BYTES <= bytes.length) {
      const length = Math.max(HEADER_BYTES, 1 + bytes.readUInt32BE(at + 1))
      const isRow = bytes[at] === DATA_ROW
      if (isRow && at + length <= bytes.length && length <= this.longestRow) {
        this.onRow(new WireRow(length, bytes, at, text))
        at += length
      } else {
        this.#missingBytes = length
        this.#takePiece = isRow ? this.#rowCollector(length) : this.onOtherBytes
        at = this.#goOn(bytes, at)
      }
    }
    this.#header = bytes.subarray(at)
  }

  /** Passes on the next piece of a message that came in several chunks. Returns where the piece ends. */
  #goOn(bytes: Buffer, at: number): number {
    const piece = bytes.subarray(at, at + this.#missingBytes)
    const takePiece = this.#takePiece
    this.#missingBytes -= piece.length
    if (this.#missingBytes === 0) this.#takePiece = () => {} // lets go of the collected row
    takePiece(piece, this.#missingBytes === 0)
    return at + piece.length
  }

  #rowCollector(length: number): (piece: Buffer, isLast: boolean) => void {
    const row = length <= this.longestRow ? Buffer.allocUnsafe(length) : undefined
    let filled = 0
    return (piece, isLast) => {
      if (row) filled += piece.copy(row, filled)
      if (isLast) this.onRow(new WireRow(length, row))
    }
  }
}

/** `latin1` has one character for each of the bytes: an ASCII cell is only cut out of it. */
function readCells(bytes: Buffer, start: number, latin1?: string): (string | null)[] {
  const cells = new Array<string | null>(bytes.readUInt16BE(start))
  let at = start + 2
  for (let index = 0; index < cells.length; index++) {
    const length = bytes.readInt32BE(at)
    at += 4
    if (length < 0) {
      cells[index] = null
      continue
    }
    const end = at + length
    cells[index] =
      latin1 !== undefined && isAscii(bytes, at, end)
        ? latin1.slice(at, end)
        : bytes.toString('utf8', at, end)
    at = end
  }
  return cells
}

function isAscii(bytes: Buffer, start: number, end: number): boolean {
  let bits = 0
  for (let at = start; at < end; at++) bits |= bytes[at]!
  return bits < 0x80
}
