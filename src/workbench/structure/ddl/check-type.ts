// Is this text the name of a type and nothing more? Behind a type, a statement could go on with other
// changes of the table.

import { DdlError } from '../../../shared/sql/postgres-names'

const SINGLE_BRACKETS = /^[^()]*(\([^()]*\)[^()]*)*$/ // all closed, and none within another
const MODIFIER = /^\s*\d+\s*(,\s*-?\d+\s*)?$/ // (10), (10, 2) and (2, -3)

/** The type with single blanks. Throws a `DdlError` when it is none. */
export function checkType(text: string): string {
  const type = text.trim().replace(/\s+/g, ' ')
  if (type === '') throw new DdlError('Type is empty')
  const invalid = () => new DdlError(`"${type}" is not a valid type`)

  const unquoted = type.replace(/"(?:[^"]|"")*"/g, 'x') // a quoted name may hold anything
  if (!/^[\w ."(),[\]-]*$/.test(unquoted)) throw invalid()
  if (unquoted.includes('"')) throw new DdlError(`"${type}" has an unclosed quote`)
  if (!SINGLE_BRACKETS.test(unquoted)) {
    throw new DdlError(`"${type}" has unbalanced parentheses`)
  }
  const bare = unquoted.replace(/\(([^()]*)\)/g, (_, modifier: string) => {
    if (MODIFIER.test(modifier)) return ''
    throw new DdlError(`"${type}" has an invalid modifier (${modifier})`)
  })
  if (/[,-]/.test(bare) || !/^[A-Za-z_]/.test(bare)) throw invalid()
  return type
}
