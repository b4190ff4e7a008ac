// Takes the rows out of what a server sends, and leaves every other message to the client. The client's own
// reader spends most of a large query on making each cell's text by itself, and it ends the process over a
// cell that is longer than a text can be.

import { constants } from 'node:buffer'
import { EventEmitter } from 'node:events'
import type pg from 'pg'

/** In bytes as the server sends them: about 512 MB. */
export const LONGEST_ROW = constants.MAX_STRING_LENGTH

export interface WireRow {
  readonly fields: (string | null)[] | undefined // undefined: too long to be read
  readonly length: number
}

const DATA_ROW = 0x44
const HEADER_BYTES = 5 // a letter for the kind, and a length that counts itself
const LONGEST_CUT_ROW = 1_000 // longer texts are quicker decoded than looked through
const NOTHING = Buffer.alloc(0)

/** Before the client connects. */
export function useWireReader(client: pg.Client): void {
  const connection = client.connection as pg.Connection & {
    attachListeners(stream: EventEmitter): void // with the plain socket, or with the one that TLS made of it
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
  #header: Buffer = NOTHING // its beginning, when the last chunk ended inside one
  #missingBytes = 0 // of a message that began in an earlier chunk
  #takePiece: (piece: Buffer, isLast: boolean) => void = () => {}

  constructor(
    private readonly onRow: (row: WireRow) => void,
    private readonly onOtherBytes: (bytes: Buffer) => void,
    private readonly longestRow = LONGEST_ROW,
  ) {}

  push(chunk: Buffer): void {
    const bytes = this.#header.length > 0 ? Buffer.concat([this.#header, chunk]) : chunk
    let latin1: string | undefined
    let at = this.#missingBytes > 0 ? this.#goOn(bytes, 0) : 0
    while (at + HEADER_BYTES <= bytes.length) {
      const length = Math.max(HEADER_BYTES, 1 + bytes.readUInt32BE(at + 1))
      const isRow = bytes[at] === DATA_ROW
      if (isRow && at + length <= bytes.length && length <= this.longestRow) {
        const text = length <= LONGEST_CUT_ROW ? (latin1 ??= bytes.toString('latin1')) : undefined
        this.onRow({ fields: readCells(bytes, at, text), length })
        at += length
      } else {
        this.#missingBytes = length
        this.#takePiece = isRow ? this.#rowCollector(length) : this.onOtherBytes
        at = this.#goOn(bytes, at)
      }
    }
    this.#header = bytes.subarray(at)
  }

  /** Gives where the next message begins. */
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
      if (isLast) this.onRow({ fields: row && readCells(row, 0), length })
    }
  }
}

/** `latin1` has one character for each of the bytes: an ASCII cell is only cut out of it. */
function readCells(bytes: Buffer, start: number, latin1?: string): (string | null)[] {
  const cells = new Array<string | null>(bytes.readUInt16BE(start + HEADER_BYTES))
  let at = start + HEADER_BYTES + 2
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
