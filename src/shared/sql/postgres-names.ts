// How does PostgreSQL want a name written in a statement that Ketrel makes? Plain names stay readable;
// what the server would cut, fold or take for a keyword is refused or quoted.

import { doubleQuoted } from './double-quoted'
import { isReservedWord } from './reserved-words'

const MAX_IDENT_BYTES = 63 // the server would cut a longer one without an error
const SIMPLE_IDENT = /^[a-z_][a-z0-9_$]*$/
// Words that may name a column or a table without quotes, but not a function or a type.
const HALF_RESERVED = words(`
  between bigint bit boolean char character coalesce dec decimal exists extract float greatest grouping
  inout int integer interval least national nchar none normalize nullif numeric out overlay position
  precision real row setof smallint substring time timestamp treat trim values varchar xmlattributes
  xmlconcat xmlelement xmlexists xmlforest xmlnamespaces xmlparse xmlpi xmlroot xmlserialize xmltable`)

/** A structure that cannot be put into SQL. Its message is for the user. */
export class DdlError extends Error {
  override readonly name = 'DdlError'
}

/** Returns the name, or throws when it cannot be used. `what` begins the error's message. */
export function checkIdent(name: string, what = 'Name'): string {
  if (typeof name !== 'string' || name === '') throw new DdlError(`${what} is empty`)
  if (name.includes('\0')) throw new DdlError(`${what} contains a NUL character`)
  const mayBeTooLong = name.length * 3 > MAX_IDENT_BYTES // counting bytes takes longer than all the rest
  if (mayBeTooLong && new TextEncoder().encode(name).length > MAX_IDENT_BYTES) {
    throw new DdlError(`${what} "${name}" is longer than ${MAX_IDENT_BYTES} bytes`)
  }
  return name
}

export function quoteIdent(name: string): string {
  return HALF_RESERVED.has(checkIdent(name)) ? doubleQuoted(name) : plainIdent(name)
}

/** Quotes a name only where it must be, for readable scripts. The name is not checked, since it exists already. */
export function plainIdent(name: string): string {
  return SIMPLE_IDENT.test(name) && !isReservedWord(name, 'postgres') ? name : doubleQuoted(name)
}

export function qualifiedName(schema: string, name: string): string {
  return `${quoteIdent(schema)}.${quoteIdent(name)}`
}

function words(list: string): ReadonlySet<string> {
  return new Set(list.trim().split(/\s+/))
}
