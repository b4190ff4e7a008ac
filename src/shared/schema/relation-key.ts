// Tells the tables and views of a database apart. Their names may hold any character, so a dot between two
// names is not enough.

export interface RelationName {
  readonly schema: string
  readonly name: string
}

/** No two relations share a key, whatever their names hold. */
export function relationKey({ schema, name }: RelationName): string {
  return `${schema}\0${name}`
}

/** Returns the key of the relation that a column, an index or a foreign key belongs to. */
export function ownerKey({ schema, table }: { schema: string; table: string }): string {
  return relationKey({ schema, name: table })
}
