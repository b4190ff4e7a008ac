// All names of a schema in one text, for what may quote names but nothing else.

import type { SchemaInfo } from './schema-info'

export function namesOfSchema(schema: Partial<SchemaInfo> | null | undefined): string {
  const { foreignKeys, ...lists } = schema ?? {}
  const { schemas, tables, columns, indexes, constraints, triggers, routines, types } = lists
  const named = [schemas, tables, columns, indexes, constraints, triggers, routines, types].flatMap(
    (list): readonly { readonly name: string }[] => list ?? [],
  )
  const keys = foreignKeys?.map(({ constraint = '' }) => constraint) ?? []
  return [...named.map(({ name }) => name), ...keys].join('\n')
}
