// Which columns make up a table's primary key? In the key's own order, which an index can follow.

import type { SchemaColumn } from './schema-info'

type KeyPart = Pick<SchemaColumn, 'isPrimaryKey' | 'keyPosition'>

export function keyColumns<Column extends KeyPart>(columns: readonly Column[]): Column[] {
  const place = ({ keyPosition = Infinity }: KeyPart) => keyPosition
  return columns
    .filter(({ isPrimaryKey }) => isPrimaryKey)
    .sort((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))
}
