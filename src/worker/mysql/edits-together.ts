// Edits that need no answer in between go to the server as one block, which MariaDB can run. One by one, twenty cells on
// a distant server would take as many ways there and back, and everything else would wait behind them.

import { errorInfoOf } from '../../shared/errors/error-info'
import type { GridEdit } from '../driver'
import type { EditSession, RunResult } from '../edit-batch'
import { STOPPED_BY_TIMEOUT } from '../statement-refusals'
import type { MysqlSession } from './session'

const UNKNOWN_SYNTAX = 1064
const MOST_CHARS = 100_000 // a server refuses a message that is too long, and ends the connection

/** Begins every block of ours, which leaves the transaction as it is. */
export const BLOCK_OF_EDITS = 'BEGIN NOT ATOMIC DECLARE ketrel_changed BIGINT;'

interface Sent {
  readonly sql: string
  readonly params?: unknown[] | undefined
  readonly rows?: number | undefined // that it may change; undefined for one that returns rows
}

interface Answer {
  readonly to: Sent
  take(): RunResult
}

/** Runs the edits in their order, and what is asked between them. */
export class EditsTogether {
  #answers: Answer[] = [] // that have arrived before anybody asked
  #next = 0 // the first edit that was not sent yet

  constructor(
    private readonly session: MysqlSession,
    private readonly edits: readonly GridEdit[],
  ) {}

  get hasAnswers(): boolean {
    return this.#answers.length > 0
  }

  readonly run: EditSession['run'] = async (sql, params) => {
    // Many have the same SQL, and only their values tell them apart.
    const isAsked = (sent?: Sent) => sent?.sql === sql && sent.params === params
    if (!isAsked(this.#answers[0]?.to)) this.#answers = await this.#sendFrom(isAsked)
    const answer = this.#answers.shift()
    return answer ? answer.take() : this.session.run(sql, params)
  }

  /** Sends the edit that is asked for, and those after it. Resolves to nothing where it has to run by itself. */
  async #sendFrom(isAsked: (sent: Sent) => boolean): Promise<Answer[]> {
    const { session, edits } = this
    // Behind a proxy, nobody knows what it makes of a block.
    if (!session.knowsBlocks || !session.serverSide) return []
    const start = edits.findIndex(
      (edit, index) => index >= this.#next && isAsked(this.#statementOf(edit)),
    )
    if (start < 0) return []
    const sent: Sent[] = []
    let room = MOST_CHARS
    for (const edit of edits.slice(start)) {
      const statement = this.#statementOf(edit)
      room -= session.written(statement).length
      if (edit.watch || (edit.newRow && !session.knowsReturning) || room < 0) break
      sent.push(statement)
    }
    this.#next = start + 1
    if (sent.length < 2) return []
    const isLast = start + sent.length === edits.length
    const lookups = isLast ? edits.flatMap(({ changedRows }) => changedRows ?? []) : []
    const answers = await this.#send([...sent, ...lookups])
    this.#next = start + Math.max(1, Math.min(answers.length, sent.length))
    return answers
  }

  #statementOf({ sql, params, returning, rows = 1 }: GridEdit): Sent {
    return returning && this.session.knowsReturning
      ? { sql: withReturning(sql, returning), params }
      : { sql, params, rows }
  }

  /** The server stops at the first statement that fails, or that changes more rows than it may. */
  async #send(statements: readonly Sent[]): Promise<Answer[]> {
    const { session } = this
    const steps = statements.map((sent) => {
      const sql = `${session.written(sent)};`
      return sent.rows === undefined
        ? sql
        : `${sql} SET ketrel_changed = ROW_COUNT(); SELECT ketrel_changed;
           IF ketrel_changed > ${sent.rows} THEN SIGNAL SQLSTATE '45000'; END IF;`
    })
    const { results, error } = await session.runBlock(`${BLOCK_OF_EDITS} ${steps.join('\n')} END`)
    if (results.length === 0 && errorInfoOf(error)?.errno === UNKNOWN_SYNTAX) {
      session.knowsBlocks = false // nothing of it has run
      return []
    }
    // The user's time limit is meant for one edit. So the one that it has ended begins anew, with those after it, unless
    // it had all the time.
    const isOutOfTime =
      results.length > 0 && error instanceof Error && error.message === STOPPED_BY_TIMEOUT
    return statements
      .slice(0, results.length + (error === undefined || isOutOfTime ? 0 : 1))
      .map((to, index): Answer => ({
        to,
        take() {
          const rows = results[index]
          if (!rows) throw error
          return to.rows === undefined
            ? { rows, changed: rows.length }
            : { rows: [], changed: Number(rows[0]?.[0]) }
        },
      }))
  }
}

export function withReturning(sql: string, columns: string): string {
  return `${sql} RETURNING ${columns}`
}
