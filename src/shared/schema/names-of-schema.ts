// All names of a schema in one text, for what may quote names but nothing else.

import type { SchemaInfo } from './schema-info'

export function namesOfSchema(schema: Partial<SchemaInfo> | null | undefined): string {
  const { schemas, tables, columns, indexes, foreignKeys, triggers, routines, types } = schema ?? {}
  const named = [schemas, tables, columns, indexes, triggers, routines, types].flatMap(
    (list): readonly { readonly name: string }[] => list ?? [],
  )
  const keys = foreignKeys?.map(({ constraint = '' }) => constraint) ?? []
  return [...named.map(({ name }) => name), ...keys].join('\n')
}
