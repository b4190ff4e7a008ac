// Where does a SQL text name a variable, as :name, :'name' or $name? Strings, comments and quoted names
// hold none, and neither do casts, slices and times such as 12:30.

import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { sqlReading } from '../../../shared/sql/sql-reading'

export interface VariableOccurrence {
  readonly name: string
  readonly start: number
  readonly end: number // of the whole reference, with its prefix and quotes
}

export function findVariables(sql: string, engine?: string | null): VariableOccurrence[] {
  return scan(sql, engine).variables
}

/** The distinct names, as they first appear. */
export function listVariables(sql: string, engine?: string | null): string[] {
  return [...new Set(findVariables(sql, engine).map(({ name }) => name))]
}

/** Whether the text has parameters of its own, such as $1. */
export function hasPositionalParams(sql: string, engine?: string | null): boolean {
  return scan(sql, engine).hasPositional
}

const reference =
  /:{2,}|:(?<colon>[A-Za-z_]\w*)|:'(?<quoted>[A-Za-z_]\w*)'|\$(?<dollar>[A-Za-z_]\w*)|\$\d+/y

// A colon behind one of these characters is a separator: 1:n, items[first]:last, {'key':value}.
const endsValue = /[\w$'"`)\]\u0080-\uffff]/

function scan(sql: string, engine: string | null | undefined) {
  const pieces = new SqlPieces(sql, sqlReading(engine))
  const variables: VariableOccurrence[] = []
  let hasPositional = false
  while (pieces.next()) {
    const { kind, start } = pieces
    if (kind !== 'other' || !':$'.includes(sql[start]!)) continue
    reference.lastIndex = start
    const match = reference.exec(sql)
    if (!match) continue
    const isCast = match[0].startsWith('::')
    if (!isCast && sql[start] === ':' && endsValue.test(sql[start - 1] ?? '')) continue
    pieces.end = reference.lastIndex
    const { colon, quoted, dollar } = match.groups ?? {}
    const name = colon ?? quoted ?? dollar
    if (name !== undefined) variables.push({ name, start, end: pieces.end })
    else if (match[0].startsWith('$')) hasPositional = true
  }
  return { variables, hasPositional }
}
