// Which columns have the rows that a PostgreSQL function returns? The server describes its functions in SQL:
// `TABLE(id integer, name text)`, `SETOF orders`, or `record` with OUT parameters.

import type { SchemaRoutine } from '../../../shared/schema/schema-info'
import { readTokens, type SqlToken } from './read-tokens'
import { nameOfToken } from './statement-scope'

export interface RowsOfFunction {
  readonly columns?: readonly { readonly name: string; readonly type: string }[]
  readonly table?: { readonly schema: string | undefined; readonly name: string } // whose columns they have
}

/** Empty for a function that returns a single value, or rows of a shape that its caller chooses. */
export function rowsOfFunction({
  args,
  returns,
}: Pick<SchemaRoutine, 'args' | 'returns'>): RowsOfFunction {
  const type = returns?.replace(/^SETOF /, '') ?? ''
  if (type.startsWith('TABLE(')) return { columns: declared(type.slice(6, -1)) }
  if (type === 'record') return { columns: declared(args, /^(?:out|inout)$/i) }
  const [first, dot, last, ...more] = readTokens(type, 'postgres')
  if (!first || more.length > 0) return {}
  if (!dot) return { table: { schema: undefined, name: nameOfToken(first) } }
  if (dot.text !== '.' || !last) return {} // an array, or a type of several words
  return { table: { schema: nameOfToken(first), name: nameOfToken(last) } }
}

/** Reads `id integer, price numeric(8,2)`. With a mode, only the parameters which begin with it. */
function declared(list: string, mode?: RegExp) {
  const entries: SqlToken[][] = [[]]
  let depth = 0
  for (const token of readTokens(list, 'postgres')) {
    const sign = token.kind === 'sign' ? token.text : ''
    if (sign === '(') depth++
    else if (sign === ')') depth--
    if (sign === ',' && depth === 0) entries.push([])
    else entries.at(-1)!.push(token)
  }
  return entries.flatMap((entry) => {
    if (mode && !mode.test(entry[0]?.text ?? '')) return []
    const [name, type] = mode ? entry.slice(1) : entry
    if (!name || !type) return []
    return [{ name: nameOfToken(name), type: list.slice(type.start, entry.at(-1)!.end) }]
  })
}
