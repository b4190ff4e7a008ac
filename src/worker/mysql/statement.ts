// One statement on its way through a MySQL session. Its rows are handed over as they arrive, and while
// nobody asks for more the server has to wait, so that a large result never piles up here.

import type { Connection, FieldPacket, ResultSetHeader } from 'mysql2'
import type { Socket } from 'node:net'
import type { ColumnMeta, Row } from '../../shared/results/query-result'
import { toColumn, toParameter, withZeros, zeroFilledColumns, type ReadCell } from './cells'

const MAX_WAITING_BYTES = 1_024 * 1_024

/** Rows that arrived together, all of the same result: a procedure may return several. */
export interface Arrived {
  readonly rows: Row[]
  readonly resultIndex: number
}

export class Statement {
  /** The columns of each result, known with its first rows; empty for a statement that returns no rows. */
  readonly columnsOfResults: ColumnMeta[][] = []
  affectedRows = 0
  /** How many warnings the server has; not known for a statement that returns rows. */
  warnings = 0
  /** The number that the server gave to a new row. */
  insertId: number | string | undefined
  /** The server told that the session has another character set now. */
  hasChangedCharacters = false
  /** The database that the session uses from now on, if the statement has changed it. */
  usedDatabase: string | undefined
  /** The reader has had all rows, and the failure if there was one. */
  isReadToEnd = false
  #arrived: Arrived[] = []
  #hasEnded = false
  #failure: Promise<unknown> | undefined // set when it has ended
  #wake: (() => void) | undefined
  #isPaused = false
  #takenBytes = 0 // had arrived when the reader last asked

  /** `onEnd` receives the failure, if any, and returns the error for the reader. */
  constructor(
    private readonly client: Connection,
    readonly sql: string,
    private readonly onEnd: (error: unknown) => Promise<unknown>,
  ) {}

  send(params: readonly unknown[], readCell: ReadCell): void {
    const { client, sql } = this
    const query = client.query({ sql, values: params.map(toParameter), typeCast: readCell })
    let zeroFilled = zeroFilledColumns() // of the result at hand
    query.on('fields', (fields: FieldPacket[] | undefined) => {
      this.columnsOfResults.push(fields?.map(toColumn) ?? [])
      zeroFilled = zeroFilledColumns(fields)
    })
    query.on('result', (result: Row | ResultSetHeader, resultIndex?: number) => {
      if (!Array.isArray(result)) {
        this.affectedRows = Number(result.affectedRows)
        this.insertId = result.insertId || undefined
        this.warnings = result.warningStatus
        this.hasChangedCharacters ||= changesCharacters(result)
        this.usedDatabase = result.stateChanges?.schema ?? this.usedDatabase
      } else this.#take(withZeros(result, zeroFilled), resultIndex ?? 0)
    })
    query.on('error', (error) => this.finish(error))
    query.on('end', () => this.finish())
  }

  get columns(): ColumnMeta[] {
    return this.columnsOfResults[0] ?? []
  }

  /** What ROW_COUNT() says after it: -1 for a statement that ends with rows. */
  get rowCount(): number {
    return this.columnsOfResults.at(-1)?.length ? -1 : this.affectedRows
  }

  get hasEnded(): boolean {
    return this.#hasEnded
  }

  /** The rows that have arrived, as soon as there are any; undefined when there are no more. */
  async next(): Promise<Arrived | undefined> {
    this.#takenBytes = this.#socket.bytesRead
    this.#resume()
    if (this.#arrived.length === 0 && !this.#hasEnded) {
      await new Promise<void>((resolve) => (this.#wake = resolve))
    }
    const arrived = this.#arrived.shift()
    if (arrived) return arrived
    this.isReadToEnd = true
    const error = await this.#failure
    if (error !== undefined) throw error
    return undefined
  }

  /**
   * Ends the statement. Also called when the connection breaks, since the client does not report that to a
   * statement.
   */
  finish(error?: unknown): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    this.#resume()
    this.#failure = this.onEnd(error)
    this.#wake?.()
  }

  #take(row: Row, resultIndex: number): void {
    const last = this.#arrived.at(-1)
    if (last?.resultIndex === resultIndex) last.rows.push(row)
    else this.#arrived.push({ rows: [row], resultIndex })
    this.#wake?.() // the reader goes on when all rows that came with this one are here
    this.#wake = undefined
    if (!this.#isPaused && this.#socket.bytesRead - this.#takenBytes > MAX_WAITING_BYTES) {
      this.#isPaused = true
      this.#socket.pause()
    }
  }

  #resume(): void {
    if (!this.#isPaused) return
    this.#isPaused = false
    this.#socket.resume()
  }

  get #socket(): Socket {
    return (this.client as unknown as { stream: Socket }).stream
  }
}

function changesCharacters({ stateChanges }: ResultSetHeader): boolean {
  const variables = Object.keys(stateChanges?.systemVariables ?? {})
  return variables.some((name) => name.startsWith('character_set_'))
}
