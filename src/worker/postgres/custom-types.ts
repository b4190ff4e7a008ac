// Enums, composites and the types of extensions: the server sends only their numbers. What one
// database answered is remembered until the connection closes.

import type { ColumnMeta } from '../../shared/results/query-result'
import type { PostgresSession } from './session'

export class CustomTypes {
  /** A look-up for the user's session is under way. */
  isAwaited = false
  readonly #known = new Map<number, { name: string; noEquality: boolean }>()

  /** The types of these columns that only the server can name. */
  unknownIn(columns: readonly ColumnMeta[]): number[] {
    const oids = columns.filter(isCustom).map(({ dataTypeID }) => dataTypeID)
    return [...new Set(oids)].filter((oid) => !this.#known.has(oid))
  }

  async learn(session: PostgresSession, oids: number[]): Promise<void> {
    const { rows } = await session.run(TYPES_SQL, [oids])
    for (const [oid, name, noEquality] of rows as [number, string, boolean][]) {
      this.#known.set(oid, { name, noEquality })
    }
  }

  /** Names what is known; the rest keeps its number. */
  describe(columns: ColumnMeta[]): ColumnMeta[] {
    return columns.map((column) => {
      const type = isCustom(column) ? this.#known.get(column.dataTypeID) : undefined
      if (!type) return column
      return { ...column, dataTypeName: type.name, ...(type.noEquality && { noEquality: true }) }
    })
  }
}

function isCustom({ dataTypeName }: ColumnMeta): boolean {
  return dataTypeName.startsWith('oid:')
}

// An array compares as its elements do. Composites are left out although they have an operator: it fails
// as soon as one of their fields has none.
const TYPES_SQL = `
  SELECT t.oid, format_type(t.oid, NULL),
    element.typtype = 'c' OR element.typtype NOT IN ('e', 'r', 'm') AND NOT EXISTS (
      SELECT FROM pg_operator
      WHERE oprname = '=' AND oprleft = element.oid AND oprright = element.oid)
  FROM pg_type t
  JOIN pg_type element
    ON element.oid = CASE WHEN t.typelem <> 0 AND t.typlen = -1 THEN t.typelem ELSE t.oid END
  WHERE t.oid = ANY ($1::oid[])`
