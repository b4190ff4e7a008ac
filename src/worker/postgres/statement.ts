// One statement on its way through a PostgreSQL session, read in batches so that it can stop early.
// Ours in place of a ready-made cursor, because a statement here only ends when the server is ready for
// the next one: a deferred constraint fails after the last row, and the transaction state is known then.

import pg from 'pg'
import type { Row } from '../../shared/results/query-result'
import { CANCELLED_BY_USER } from '../statement-refusals'
import type { WrittenRows } from '../driver'
import { asksForGenericPlan } from './asks-for-generic-plan'
import { cellConverter, toParameter } from './cells'
import type { CsvLines } from './csv-lines'
import { AROUND_QUESTION } from './server-names'
import type { WireRow } from './wire-reader'

export interface Field {
  readonly name: string
  readonly dataTypeID: number
  readonly tableID: number // 0 for a value that is computed
  readonly columnID: number
}

export interface Batch {
  readonly fields: readonly Field[] // none for a statement that returns no rows
  readonly rows: Row[]
  readonly written: WrittenRows | undefined // in place of `rows`, for a statement with `lines`
  readonly droppedRows: number // rows after `rows` that were left out, from the first too large one on
  readonly completed: Completion | undefined // undefined: there may be more rows
}

export interface Completion {
  readonly command: string | undefined // the first word of the command tag
  readonly rowCount: number | undefined // the count in the command tag, where it has one
}

/**
 * A statement of ours that goes along with another one, so that it costs no time on the way to the server. When
 * one of them fails, those behind it do not run.
 */
export interface InnerStatement {
  readonly sql: string
  readonly params?: readonly unknown[] | undefined
  /** A question of ours, in which names mean the server's own functions, operators and tables. */
  readonly hasServerNames?: boolean | undefined
}

export interface Outcome {
  readonly rows: Row[]
  readonly command: string | undefined
  readonly rowCount: number
}

export interface StatementOptions {
  /** Returns what to wait for before the statement is sent. */
  readonly mayBeSent?: () => Promise<unknown> | undefined
  /**
   * Tries a session that was silent for long, in the same message. Called when that is sent, and returns what to call
   * with the first answer, for which the server doesn't wait until the statement is done.
   */
  readonly startTrial?: (() => () => void) | undefined
  readonly before?: readonly InnerStatement[] | undefined
  readonly after?: readonly InnerStatement[] | undefined
  readonly lines?: CsvLines | undefined // what takes the rows
  readonly hasServerNames?: boolean | undefined // as of an `InnerStatement`
  /** A question of ours whose answer no other statement waits for. */
  readonly isAside?: boolean
  /** Whether such a question is all that the session still has to answer. */
  readonly followsAside?: () => boolean
}

const ALL_ROWS = 0
const NO_SUCH_PORTAL = 'cancelled'
const INNER_PORTAL = 'ketrel'
const NAMES_PORTAL = 'ketrel_names' // beside the portal of the statement whose names it is about

type State =
  | 'new'
  | 'asking' // it works on an inner statement
  | 'running' // the server works on a batch
  | 'suspended' // it waits for us to ask for more
  | 'ending' // the last message is sent, and the server's "ready" still to come
  | 'ended'

export class Statement implements pg.Submittable {
  /** The outcomes of the statements in `before`. */
  readonly outcomesBefore: Outcome[] = []
  #state: State = 'new'
  #fields: readonly Field[] = []
  #converted: Converted = []
  #rows: Row[] = []
  #droppedRows = 0
  #bytesLeft = Infinity
  #keptRows = Infinity
  #completed: Completion | undefined
  #error: unknown
  #batchSize = ALL_ROWS
  #endsThen = true
  #connection: Connection | undefined
  #settle: ((error?: unknown) => void) | undefined
  #isCancelled = false
  /** The statements whose answers are still to come, in the order in which they were sent. */
  readonly #expected: ('itself' | InnerAnswer)[] = []
  #endTrial: (() => void) | undefined

  /**
   * `onEnd` receives the failure, if any, and returns the error for the reader. Without `params` the text
   * may hold several statements, which run until one fails and have to be read at once.
   */
  constructor(
    private readonly client: pg.Client,
    readonly sql: string,
    private readonly params: readonly unknown[] | undefined,
    private readonly onEnd: (error: unknown) => unknown,
    private readonly options: StatementOptions = {},
  ) {}

  /**
   * Reads the next rows: at most so many, or all of them without a number. Nobody knows their size
   * before they come, so what the server sends beyond `maxBytes` is dropped, and what comes after `keptRows`. `endsThen`
   * gives up the others at once, which spares a way to the server.
   */
  async read(
    maxRows = ALL_ROWS,
    maxBytes = Infinity,
    { endsThen = maxRows === ALL_ROWS, keptRows = Infinity } = {},
  ): Promise<Batch> {
    const isNew = this.#state === 'new'
    if (isNew || this.#state === 'suspended') {
      const answered = this.#answer()
      this.#batchSize = maxRows
      this.#bytesLeft = maxBytes
      this.#keptRows = keptRows
      this.#endsThen = endsThen
      this.#state = 'running'
      if (isNew) {
        const wait = this.options.mayBeSent?.()
        if (wait) await wait.catch((error: unknown) => (this.#error = error))
        if (this.#error === undefined) {
          // The client would only send it after the answer, which takes long on a distant server.
          if (this.options.followsAside?.()) this.submit(this.client.connection)
          this.client.query(this)
        } else this.#finish()
      } else this.#send((connection) => this.#execute(connection))
      await answered
    }
    if (this.#error !== undefined) throw this.#error // the connection broke between two batches
    const rows = this.#rows
    const droppedRows = this.#droppedRows
    this.#rows = []
    this.#droppedRows = 0
    const written = this.options.lines?.take()
    return { fields: this.#fields, rows, written, droppedRows, completed: this.#completed }
  }

  /** Asks something between two batches, as a part of the statement: a failure ends that too. */
  async ask(inner: InnerStatement): Promise<Row[]> {
    if (this.#state !== 'suspended') {
      throw this.#error ?? new Error('The statement does not wait for its reader.')
    }
    const answered = this.#answer()
    this.#state = 'asking'
    let rows: Row[] = []
    this.#send((connection) => {
      this.#runInner(connection, inner, (outcome) => {
        rows = outcome.rows
        this.#state = 'suspended'
        this.#settle?.()
      })
      connection.flush()
    })
    await answered
    return rows
  }

  /**
   * To be called beside the server's own cancel, which has no effect when it arrives between two
   * batches: the next read then fails as if it had, and what the statement did is undone.
   */
  cancel(): void {
    this.#isCancelled = true
  }

  /** Gives up the rows not read. Fails when the server could not commit what the statement did. */
  async close(): Promise<void> {
    if (this.#state !== 'suspended') return
    const answered = this.#answer()
    this.#send((connection) => this.#end(connection))
    await answered
  }

  submit(connection: pg.Connection): void {
    if (this.#connection) return // it was sent before its turn
    this.#connection = connection as unknown as Connection
    const { params } = this
    const { before = [], after = [] } = this.options
    const isAlone = params?.length === 0 && before.length + after.length === 0
    this.#endTrial = this.options.startTrial?.()
    if (!params || (isAlone && asksForGenericPlan(this.sql))) {
      this.#state = 'ending'
      connection.query(this.sql)
      return
    }
    this.#send((connection) => {
      if (this.#endTrial) {
        connection.once('parseComplete', this.#endTrial)
        connection.parse({ name: '', text: '', types: [] }, true)
        connection.flush()
      }
      for (const inner of before) {
        this.#runInner(connection, inner, (outcome) => this.outcomesBefore.push(outcome))
      }
      this.#prepare(connection, { ...this.options, sql: this.sql, params })
      connection.describe({ type: 'P' }, true)
      this.#execute(connection)
    })
  }

  // The client calls what follows while this is its running statement.

  handleRowDescription({ fields }: { fields: Field[] }): void {
    const [next] = this.#expected
    const converted = fields.flatMap(({ dataTypeID }, index) => {
      const convert = cellConverter(dataTypeID)
      return convert ? [{ index, convert }] : []
    })
    if (typeof next === 'object') next.converted = converted
    else {
      this.#fields = fields
      this.#converted = converted
      this.options.lines?.begin(fields)
    }
  }

  handleDataRow(row: WireRow): void {
    const [next] = this.#expected
    if (typeof next === 'object') {
      const { fields } = row
      if (fields) next.rows.push(readRow(fields, next.converted))
      return
    }
    this.#bytesLeft -= row.length
    const isFull = this.#bytesLeft < 0 || this.#rows.length >= this.#keptRows
    if (row.isTooLong || isFull || this.#droppedRows > 0) {
      this.#droppedRows++
    } else if (this.options.lines) this.options.lines.add(row)
    else this.#rows.push(readRow(row.fields!, this.#converted))
  }

  handlePortalSuspended(): void {
    this.#expected.shift()
    if (this.#endsThen) return
    this.#state = 'suspended'
    this.#settle?.()
  }

  handleCommandComplete({ text }: { text: string }): void {
    const [command, ...rest] = text.split(' ')
    const count = rest.at(-1)
    const rowCount = count !== undefined && /^\d+$/.test(count) ? Number(count) : undefined
    const answered = this.#expected.shift()
    if (typeof answered === 'object') {
      const { rows, take } = answered
      take({ rows, command, rowCount: rowCount ?? rows.length })
      return
    }
    this.#completed = { command, rowCount }
    this.#endAfterLastBatch()
  }

  handleEmptyQuery(): void {
    this.#expected.shift()
    this.#completed = { command: undefined, rowCount: undefined }
    this.#endAfterLastBatch()
  }

  handleCopyInResponse(connection: Connection): void {
    connection.sendCopyFail('there is no data to copy from; use Import or INSERT instead')
  }

  handleCopyData(): void {}

  handleReadyForQuery(): void {
    this.#finish()
  }

  handleError(error: unknown, connection: Connection): void {
    if (this.#state === 'ended') return
    this.#error ??= isMissingPortal(error) ? new StatementCancelledError() : error
    const hasAnswered = error instanceof pg.DatabaseError && this.#connection !== undefined
    if (!hasAnswered) return this.#finish() // the socket died
    // The client takes an error for the end, but the server is ready, and its state known, only later.
    const finish = () => {
      connection.off('readyForQuery', finish)
      connection.off('end', finish)
      this.#finish()
    }
    connection.on('readyForQuery', finish)
    connection.on('end', finish)
    if (this.#state !== 'ending') {
      this.#state = 'ending'
      connection.sync()
    }
  }

  #answer(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#settle = (error) => (error === undefined ? resolve() : reject(error))
    })
  }

  /** In a portal of its own, beside the one that is being read. */
  #runInner(
    connection: Connection,
    inner: InnerStatement,
    take: (outcome: Outcome) => void = () => {},
    portal = INNER_PORTAL,
  ): void {
    connection.close({ type: 'P', name: portal }, true) // a failed statement leaves its portal open
    this.#prepare(connection, inner, portal)
    this.#expected.push({ rows: [], converted: [], take })
    connection.describe({ type: 'P', name: portal }, true)
    connection.execute({ portal, rows: ALL_ROWS }, true)
    connection.close({ type: 'P', name: portal }, true)
    this.#restoreNames(connection, inner)
  }

  /** Lets the server read the statement, up to where it would compute the first row. */
  #prepare(
    connection: Connection,
    { sql, params = [], hasServerNames = false }: InnerStatement,
    portal = '',
  ): void {
    const { reading, computing } = AROUND_QUESTION
    if (hasServerNames) this.#runInner(connection, reading, undefined, NAMES_PORTAL)
    connection.parse({ name: '', text: sql, types: [] }, true)
    connection.bind({ portal, values: params.map(toParameter) }, true)
    if (hasServerNames) this.#runInner(connection, computing, undefined, NAMES_PORTAL)
  }

  /** After a question, in a transaction of the user's too, names mean again what they meant before. */
  #restoreNames(connection: Connection, { hasServerNames }: StatementOptions): void {
    if (hasServerNames) this.#runInner(connection, AROUND_QUESTION.after, undefined, NAMES_PORTAL)
  }

  #execute(connection: Connection): void {
    this.#expected.push('itself')
    const portal = this.#isCancelled ? NO_SUCH_PORTAL : ''
    connection.execute({ portal, rows: this.#batchSize }, true)
    if (this.#endsThen) {
      this.#end(connection)
    } else {
      connection.flush()
    }
  }

  #endAfterLastBatch(): void {
    if (this.#state === 'running') this.#send((connection) => this.#end(connection))
  }

  // An open portal would keep its tables locked until the transaction ends.
  #end(connection: Connection): void {
    this.#state = 'ending'
    connection.close({ type: 'P' }, true)
    this.#restoreNames(connection, this.options)
    for (const inner of this.options.after ?? []) this.#runInner(connection, inner)
    connection.sync()
  }

  #finish(): void {
    if (this.#state === 'ended') return
    this.#state = 'ended'
    this.#endTrial?.()
    this.#error = this.onEnd(this.#error)
    this.#settle?.(this.#error)
  }

  // Everything in one packet.
  #send(write: (connection: Connection) => void): void {
    const connection = this.#connection
    if (!connection) return
    connection.stream.cork()
    try {
      write(connection)
    } finally {
      connection.stream.uncork()
    }
  }
}

type Converted = readonly { readonly index: number; readonly convert: (text: string) => unknown }[]

interface InnerAnswer {
  readonly rows: Row[]
  converted: Converted
  readonly take: (outcome: Outcome) => void
}

function readRow(fields: Row, converted: Converted): Row {
  for (const { index, convert } of converted) {
    const text = fields[index]
    if (text !== null) fields[index] = convert(text as string)
  }
  return fields
}

/** Returns the batch, and fails if a row of it was left out. For readers that need every row. */
export function whole(batch: Batch): Batch {
  if (batch.droppedRows === 0) return batch
  throw new Error(
    'A row of this result is larger than 512 MB, the most that Ketrel can read. Leave its largest ' +
      'column out, or select a part of the value.',
  )
}

class StatementCancelledError extends Error {
  readonly code = '57014' // as the server reports it
  constructor() {
    super(CANCELLED_BY_USER)
  }
}

function isMissingPortal(error: unknown): boolean {
  return (
    error instanceof pg.DatabaseError &&
    error.code === '34000' &&
    error.message.includes(`"${NO_SUCH_PORTAL}"`)
  )
}

// What the client's connection can do beyond its published types.
interface Connection extends Omit<pg.Connection, 'execute' | 'bind'> {
  execute(options: { portal: string; rows: number }, more: boolean): void
  bind(options: { portal?: string; values: (string | Buffer | null)[] }, more: boolean): void
  sendCopyFail(reason: string): void
}
