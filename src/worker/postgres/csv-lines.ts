// Writes the rows that a server sends as lines of CSV. Most cells have the same bytes in the file as on the wire,
// so no text is made of them. The others are written as in every other export.

import { csvEscape } from '../../shared/exports/csv-text'
import type { CsvExportOptions } from '../../shared/exports/export-job'
import type { WrittenRows } from '../driver'
import { cellConverter } from './cells'
import type { Field } from './statement'
import type { WireRow } from './wire-reader'

const BUFFER_BYTES = 1_024 * 1_024
const LONGEST_COPIED = 500 // longer texts are quicker decoded, looked through and encoded as a whole
const CELL_EXTRA_BYTES = 6 // room for a delimiter, and for `false` or NULL where the server sends less

const PLAIN = 1 // a byte that needs no quotes around its cell
const PLAIN_START = 2 // a byte with which no formula begins, and no text that gets an apostrophe

const LETTER_T = 0x74
const WORD_NULL = Buffer.from('NULL').readInt32BE()
const TRUE = Buffer.from('true')
const FALSE = Buffer.from('false')

type Kind = 'text' | 'integer' | 'boolean' | 'converted'
const kinds = new Map<number, Kind>([
  [16, 'boolean'],
  [21, 'integer'], // int2
  [23, 'integer'], // int4
  [26, 'integer'], // oid
])

export class CsvLines {
  readonly #bytes = new Uint8Array(256).fill(PLAIN | PLAIN_START, 0, 0x80)
  readonly #delimiter: number
  readonly #lineEnd: Buffer
  readonly #null: Buffer
  readonly #emptyText: Buffer
  #converters: readonly ReturnType<typeof cellConverter>[] = []
  #kinds: readonly Kind[] = []
  #full: Buffer[] = []
  #buffer = Buffer.alloc(0)
  #start = 0
  #end = 0
  #rowCount = 0
  #failure: unknown

  constructor(private readonly options: CsvExportOptions) {
    this.#delimiter = options.delimiter.charCodeAt(0)
    this.#lineEnd = Buffer.from(options.lineEnding === 'lf' ? '\n' : '\r\n')
    this.#null = Buffer.from(csvEscape(null, options))
    this.#emptyText = Buffer.from(csvEscape('', options))
    for (const char of `'=+-@\t\r`) this.#bytes[char.charCodeAt(0)] = PLAIN
    for (const char of `${options.delimiter}${options.quote}\r\n`)
      this.#bytes[char.charCodeAt(0)] = 0
  }

  begin(fields: readonly Field[]): void {
    this.#converters = fields.map(({ dataTypeID }) => cellConverter(dataTypeID))
    this.#kinds = fields.map(
      ({ dataTypeID }, index) =>
        kinds.get(dataTypeID) ?? (this.#converters[index] ? 'converted' : 'text'),
    )
  }

  /** Never throws: its caller reads the socket, and nobody would hear of it there. */
  add(row: WireRow): void {
    if (this.#failure !== undefined) return
    try {
      this.#addRow(row)
      this.#rowCount++
    } catch (error) {
      this.#failure = error
    }
  }

  /** The lines since the last time. */
  take(): WrittenRows {
    if (this.#failure !== undefined) throw this.#failure
    this.#finishBuffer()
    const taken = { rowCount: this.#rowCount, pieces: this.#full }
    this.#full = []
    this.#rowCount = 0
    return taken
  }

  #addRow({ bytes, cellsStart: start, length }: WireRow): void {
    const cellCount = bytes.readUInt16BE(start)
    const mostBytes = length + cellCount * CELL_EXTRA_BYTES
    this.#makeRoom(mostBytes)
    let at = start + 2
    for (let index = 0; index < cellCount; index++) {
      if (index > 0) this.#buffer[this.#end++] = this.#delimiter
      const cellLength = bytes.readInt32BE(at)
      at += 4
      if (cellLength < 0) {
        this.#addBytes(this.#null)
        continue
      }
      const end = at + cellLength
      if (!this.#copyCell(bytes, at, end, this.#kinds[index])) {
        const text = bytes.toString('utf8', at, end)
        const convert = this.#converters[index]
        const written = csvEscape(convert ? convert(text) : text, this.options)
        this.#makeRoom(Buffer.byteLength(written) + mostBytes - (end - start))
        this.#end += this.#buffer.write(written, this.#end)
      }
      at = end
    }
    this.#addBytes(this.#lineEnd)
  }

  /** False when the cell needs a closer look. */
  #copyCell(bytes: Buffer, start: number, end: number, kind: Kind | undefined): boolean {
    if (start === end) {
      this.#addBytes(this.#emptyText)
      return true
    }
    if (kind === 'boolean') {
      this.#addBytes(bytes[start] === LETTER_T ? TRUE : FALSE)
      return true
    }
    if (kind === 'converted' || end - start > LONGEST_COPIED) return false
    if (end - start === 4 && bytes.readInt32BE(start) === WORD_NULL) return false
    const classes = this.#bytes
    if (kind === 'text' && !(classes[bytes[start]!]! & PLAIN_START)) return false
    const buffer = this.#buffer
    let to = this.#end
    for (let at = start; at < end; at++) {
      const byte = bytes[at]!
      if (!(classes[byte]! & PLAIN)) return false
      buffer[to++] = byte
    }
    this.#end = to
    return true
  }

  #addBytes(bytes: Buffer): void {
    for (let at = 0; at < bytes.length; at++) this.#buffer[this.#end++] = bytes[at]!
  }

  #makeRoom(bytes: number): void {
    if (this.#end + bytes <= this.#buffer.length) return
    this.#finishBuffer()
    // Twice as much, so that a long row whose cells grow by their quotes does not need a new buffer for each.
    this.#buffer = Buffer.allocUnsafeSlow(Math.max(BUFFER_BYTES, 2 * bytes))
    this.#start = 0
    this.#end = 0
  }

  #finishBuffer(): void {
    if (this.#end > this.#start) this.#full.push(this.#buffer.subarray(this.#start, this.#end))
    this.#start = this.#end
  }
}
