// Keeps the views of a session's files up to date. Their columns were detected when they were made, and the
// tables of a SQLite file are copies of that moment.

import type { DuckDBConnection } from '@duckdb/node-api'
import { DUCKDB } from '../../shared/engines/sql-dialect'
import { createView, madeFrom, type WantedView } from './create-views'
import { fileState } from './file-state'
import type { ViewSource } from './introspect'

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

  async #copyAgain(source: WantedView): Promise<void> {
    await this.connection.run('BEGIN')
    try {
      await this.connection.run(`DROP TABLE IF EXISTS ${DUCKDB.quoteIdent(source.view)}`)
      await createView(this.connection, source)
      await this.connection.run('COMMIT')
    } catch (error) {
      await this.connection.run('ROLLBACK')
      throw error
    }
  }
}
