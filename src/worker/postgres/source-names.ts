// Which column of a table does a column of a result come from? An alias may hide that it holds passwords. The
// server sends only the numbers of both, so their names are asked for, table by table.

import type { ColumnMeta } from '../../shared/results/query-result'
import type { PostgresSession } from './session'
import type { Field } from './statement'

const KNOWN_FOR_MS = 60_000 // a column may be renamed, so the names are asked for again after this time

export class SourceNames {
  readonly #tables = new Map<
    number,
    { readonly names: ReadonlyMap<number, string>; askedAt: number }
  >()

  /** The tables of these fields whose columns have to be asked for. */
  unknownIn(fields: readonly Field[]): number[] {
    return tablesOf(fields).filter((table) => !this.#tables.has(table))
  }

  /** Those whose names are old, and still serve until they were asked for again. Each is returned once. */
  takeOutdated(fields: readonly Field[]): number[] {
    const now = Date.now()
    return tablesOf(fields).filter((table) => {
      const known = this.#tables.get(table)
      if (!known || known.askedAt >= now - KNOWN_FOR_MS) return false
      known.askedAt = now
      return true
    })
  }

  async learn(session: PostgresSession, tables: number[]): Promise<void> {
    const { rows } = await session.ask(
      `SELECT attrelid, attnum, attname FROM pg_attribute
       WHERE attrelid = ANY ($1::oid[]) AND attnum > 0`,
      [tables],
    )
    const askedAt = Date.now()
    for (const table of tables) {
      const columns = (rows as [number, number, string][]).filter(([of]) => of === table)
      // Of a table that is not committed yet, the other session sees nothing.
      if (columns.length === 0) continue
      const names = new Map(columns.map(([, number, name]) => [number, name]))
      this.#tables.set(table, { names, askedAt })
    }
  }

  describe(columns: ColumnMeta[], fields: readonly Field[]): ColumnMeta[] {
    return columns.map((column, index) => {
      const { tableID, columnID } = fields[index]!
      const sourceName = this.#tables.get(tableID)?.names.get(columnID)
      return sourceName === undefined || sourceName === column.name
        ? column
        : { ...column, sourceName }
    })
  }
}

function tablesOf(fields: readonly Field[]): number[] {
  return [...new Set(fields.map(({ tableID }) => tableID))].filter((table) => table !== 0)
}
