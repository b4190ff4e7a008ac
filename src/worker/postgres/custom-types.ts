// Enums, composites and the types of extensions: the server sends only their numbers. What one
// database answered is remembered until the connection closes.

import type { ColumnMeta, RowField } from '../../shared/results/query-result'
import type { PostgresSession } from './session'

interface CustomType {
  readonly name: string
  readonly noEquality: boolean
  readonly rowFields: RowField[] | undefined // of a composite
}

export class CustomTypes {
  /** A look-up for the user's session is under way. */
  isAwaited = false
  readonly #known = new Map<number, CustomType>()

  /** The types of these columns that only the server can name. */
  unknownIn(columns: readonly ColumnMeta[]): number[] {
    const oids = columns.filter(isCustom).map(({ dataTypeID }) => dataTypeID)
    return [...new Set(oids)].filter((oid) => !this.#known.has(oid))
  }

  async learn(session: PostgresSession, oids: number[]): Promise<void> {
    const { rows } = await session.ask(TYPES_SQL, [oids])
    type Described = [number, string, boolean, [name: string, isRow: boolean][] | null]
    for (const [oid, name, noEquality, fields] of rows as Described[]) {
      const rowFields = fields?.map(([name, isRow]) => ({ name, ...(isRow && { isRow }) }))
      this.#known.set(oid, { name, noEquality, rowFields })
    }
  }

  /** Adds to the columns what is known of their types. An unknown type keeps its number. */
  describe(columns: ColumnMeta[]): ColumnMeta[] {
    return columns.map((column) => {
      const type = isCustom(column) ? this.#known.get(column.dataTypeID) : undefined
      if (!type) return column
      const { name, noEquality, rowFields } = type
      return {
        ...column,
        dataTypeName: name,
        ...(noEquality && { noEquality: true }),
        ...(rowFields && { rowFields }),
      }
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
      WHERE oprname = '=' AND oprleft = element.oid AND oprright = element.oid),
    (SELECT json_agg(json_build_array(a.attname, f.typtype = 'c' OR f.typtype = 'p') ORDER BY a.attnum)
      FROM pg_attribute a
      JOIN pg_type field ON field.oid = a.atttypid
      JOIN pg_type f
        ON f.oid = CASE WHEN field.typelem <> 0 AND field.typlen = -1 THEN field.typelem ELSE field.oid END
      WHERE a.attrelid = element.typrelid AND a.attnum > 0 AND NOT a.attisdropped)
  FROM pg_type t
  JOIN pg_type element
    ON element.oid = CASE WHEN t.typelem <> 0 AND t.typlen = -1 THEN t.typelem ELSE t.oid END
  WHERE t.oid = ANY ($1::oid[])`
