// How does PostgreSQL want a name written in a statement that Ketrel makes? Plain names stay readable;
// what the server would cut, fold or take for a keyword is refused or quoted.

const MAX_IDENT_BYTES = 63 // the server would cut a longer one without an error
const SIMPLE_IDENT = /^[a-z_][a-z0-9_$]*$/
const RESERVED = new Set(
  `all analyse analyze and any array as asc asymmetric authorization between bigint binary bit boolean
  both case cast char character check coalesce collate collation column concurrently constraint create
  cross current_catalog current_date current_role current_schema current_time current_timestamp
  current_user dec decimal default deferrable desc distinct do else end except exists extract false
  fetch float for foreign freeze from full grant greatest group grouping having ilike in initially
  inner inout int integer intersect interval into is isnull join lateral leading least left like limit
  localtime localtimestamp national natural nchar none normalize not notnull null nullif numeric offset
  on only or order out outer overlaps overlay placing position precision primary real references
  returning right row select session_user setof similar smallint some substring symmetric system_user
  table tablesample then time timestamp to trailing treat trim true union unique user using values
  varchar variadic verbose when where window with xmlattributes xmlconcat xmlelement xmlexists
  xmlforest xmlnamespaces xmlparse xmlpi xmlroot xmlserialize xmltable`.split(/\s+/),
)

/** A structure that cannot be put into SQL. Its message is for the user. */
export class DdlError extends Error {
  override readonly name = 'DdlError'
}

/** Gives the name back; `what` begins the refusal. */
export function checkIdent(name: string, what = 'Name'): string {
  if (typeof name !== 'string' || name === '') throw new DdlError(`${what} is empty`)
  if (name.includes('\0')) throw new DdlError(`${what} contains a NUL character`)
  if (new TextEncoder().encode(name).length > MAX_IDENT_BYTES) {
    throw new DdlError(`${what} "${name}" is longer than ${MAX_IDENT_BYTES} bytes`)
  }
  return name
}

export function quoteIdent(name: string): string {
  checkIdent(name)
  return SIMPLE_IDENT.test(name) && !RESERVED.has(name) ? name : `"${name.replaceAll('"', '""')}"`
}

export function qualifiedName(schema: string, name: string): string {
  return `${quoteIdent(schema)}.${quoteIdent(name)}`
}
