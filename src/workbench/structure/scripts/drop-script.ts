// The statement that removes an object of the database.

import { POSTGRES_DIALECT, type SqlDialect } from '../../../shared/engines/sql-dialect'
import type { SchemaTable, SchemaType } from '../../../shared/schema/schema-info'
import { ident, qualified } from './script-names'

/**
 * `kind` decides which other fields exist: routines add `args`, types add `typeKind`, and an
 * extension has no schema.
 */
export type ObjectTarget =
  | {
      readonly kind: SchemaTable['kind'] | 'sequence'
      readonly schema: string
      readonly name: string
    }
  | {
      readonly kind: 'function' | 'procedure'
      readonly schema: string
      readonly name: string
      readonly args: string // tells overloads apart
    }
  | {
      readonly kind: 'type'
      readonly schema: string
      readonly name: string
      readonly typeKind: SchemaType['kind']
    }
  | { readonly kind: 'extension'; readonly name: string }

export function buildDropScript(
  target: ObjectTarget,
  cascade = false,
  dialect: SqlDialect = POSTGRES_DIALECT,
): string {
  // For other engines a requested cascade is left out of the statement without an error.
  const takesCascade = dialect.engine === 'postgres' || dialect.engine === 'duckdb'
  return `DROP ${keywordOf(target, dialect)} ${nameOf(target, dialect)}${cascade && takesCascade ? ' CASCADE' : ''};`
}

function keywordOf(target: ObjectTarget, { engine }: SqlDialect): string {
  switch (target.kind) {
    case 'table':
    case 'partitioned':
      return 'TABLE'
    // Engines other than PostgreSQL get the plain VIEW or TABLE keyword for these two kinds.
    case 'matview':
      return engine === 'postgres' ? 'MATERIALIZED VIEW' : 'VIEW'
    case 'foreign':
      return engine === 'postgres' ? 'FOREIGN TABLE' : 'TABLE'
    case 'type':
      return target.typeKind === 'domain' ? 'DOMAIN' : 'TYPE'
    // The remaining kinds are spelled like their keyword, so 'sequence' becomes SEQUENCE.
    default:
      return target.kind.toUpperCase()
  }
}

function nameOf(target: ObjectTarget, dialect: SqlDialect): string {
  if (target.kind === 'extension') return ident(target.name, dialect)
  const name = qualified(target.schema, target.name, dialect)
  // Tests whether `args` is present, not whether it has text, so a function without arguments
  // still gets its parentheses, as in `DROP FUNCTION public.one();`.
  return 'args' in target ? `${name}(${target.args})` : name
}
