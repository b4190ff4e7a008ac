// Keeps the views of a session's files up to date. Their columns were detected when they were made, and the
// tables of a SQLite file are copies of that moment.

import type { DuckDBConnection } from '@duckdb/node-api'
import { baseName } from '../../shared/data-files/data-file-kind'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { singleQuoted } from '../../shared/engines/text-literals'
import { createView, madeFrom, type WantedView } from './create-views'
import { fileState } from './file-state'
import type { ViewSource } from './introspect'
import { misfitOf } from './misfit'
import { duckdbTypeName } from './type-name'

const SHOWN = 60 // characters of a text in a message
const SEARCH_MS = 5_000

export class SourceViews {
  #lastTurn: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly connection: DuckDBConnection, // of its own: the user may be in a transaction
    private sources: readonly ViewSource[],
  ) {}

  get all(): readonly ViewSource[] {
    return this.sources
  }

  /**
   * Makes each view anew whose file has changed. SQLite files are copied again only `withCopies`, since
   * that may take long.
   */
  async update({ withCopies = false } = {}): Promise<void> {
    const turn = this.#lastTurn.then(async () => {
      const updated: ViewSource[] = []
      for (const source of this.sources) {
        const mayUpdate = withCopies || source.kind !== 'sqlite'
        updated.push(mayUpdate ? await this.#updated(source) : source)
      }
      this.sources = updated
    })
    this.#lastTurn = turn.catch(() => {})
    await turn
  }

  /**
   * When a query has met a text that does not fit its column, reads that column otherwise from now on, and returns
   * what the user should know. Undefined for any other error. A model must not read the text itself.
   */
  async learnFrom(error: unknown, { forModel = false } = {}): Promise<string | undefined> {
    const misfit = misfitOf(error)
    const source = this.sources.find(({ view }) => view === misfit?.view)
    if (!misfit || !source) return undefined
    const misfits = [...(source.misfits ?? []), misfit]
    const turn = this.#lastTurn.then(async () => {
      const updated = await madeFrom({ ...source, misfits }, (view) =>
        createView(this.connection, view),
      )
      this.sources = this.sources.map((other) => (other.view === source.view ? updated : other))
    })
    this.#lastTurn = turn.catch(() => {})
    await turn
    const view = singleQuoted(source.view)
    const found = await this.connection.runAndReadAll(
      `SELECT column_name, data_type FROM duckdb_columns()
       WHERE database_name = current_database() AND table_name = ${view} AND column_index = ${misfit.at + 1}`,
    )
    const [name, type] = found.getRowsJson()[0]!.map(String) as [string, string]
    const row = await this.#firstRow(
      source.view,
      name,
      `TRY_CAST(${singleQuoted(misfit.value)} AS ${type})`,
    )
    const place = row === undefined ? '' : `, row ${row.toLocaleString('en')}`
    const value = misfit.value.replace(new RegExp(`^(.{${SHOWN}}).+`, 's'), '$1…')
    const text = forModel ? 'a text' : `“${value}”`
    return (
      `${baseName(source.path)}${place}: ${text} in ${name} is no ${duckdbTypeName(misfit.type)} like the ` +
      `values above it. The column is read as ${duckdbTypeName(type)} from now on: run the query again.`
    )
  }

  /** Counted without the names. Undefined when it takes too long to find. */
  async #firstRow(view: string, column: string, value: string): Promise<number | undefined> {
    const timer = setTimeout(() => this.connection.interrupt(), SEARCH_MS)
    try {
      const found = await this.connection.runAndReadAll(
        `SELECT number::DOUBLE FROM (
           SELECT row_number() OVER () AS number, ${DUCKDB.quoteIdent(column)} AS value
           FROM ${DUCKDB.quoteIdent(view)}
         ) WHERE value = ${value} LIMIT 1`,
      )
      return found.getRowsJson()[0]?.[0] as number | undefined
    } catch {
      return undefined
    } finally {
      clearTimeout(timer)
    }
  }

  async close(): Promise<void> {
    await this.#lastTurn
    this.connection.closeSync()
  }

  async #updated(source: ViewSource): Promise<ViewSource> {
    const state = await fileState(source.path)
    if (state === '' || state === source.made.state) return source
    try {
      return await madeFrom(source, (view) =>
        view.kind === 'sqlite' ? this.#copyAgain(view) : createView(this.connection, view),
      )
    } catch {
      return source // the next query on the old view fails with what is wrong with the file
    }
  }

  async #copyAgain(source: WantedView): ReturnType<typeof createView> {
    await this.connection.run('BEGIN')
    try {
      await this.connection.run(`DROP TABLE IF EXISTS ${DUCKDB.quoteIdent(source.view)}`)
      const notes = await createView(this.connection, source)
      await this.connection.run('COMMIT')
      return notes
    } catch (error) {
      await this.connection.run('ROLLBACK')
      throw error
    }
  }
}
