// Where does a SQL text name a variable, as :name, :'name' or $name? Strings, comments and quoted names
// hold none, and neither do casts, slices and times such as 12:30.

import { isWordStart, spanEnd, sqlReading, wordEnd } from '../../../shared/sql/sql-reading'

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
  const reading = sqlReading(engine)
  const variables: VariableOccurrence[] = []
  let hasPositional = false
  let i = 0
  while (i < sql.length) {
    const spanned = spanEnd(sql, i, reading)
    if (spanned < 0) break
    if (spanned > i) {
      i = spanned
      continue
    }
    if (isWordStart(sql.charCodeAt(i))) {
      i = wordEnd(sql, i)
      continue
    }
    reference.lastIndex = i
    const match = reference.exec(sql)
    if (!match || (sql[i] === ':' && endsValue.test(sql[i - 1] ?? ''))) {
      i += match?.[0].startsWith('::') ? match[0].length : 1
      continue
    }
    const { colon, quoted, dollar } = match.groups ?? {}
    const name = colon ?? quoted ?? dollar
    const end = reference.lastIndex
    if (name !== undefined) variables.push({ name, start: i, end })
    else if (match[0].startsWith('$')) hasPositional = true
    i = end
  }
  return { variables, hasPositional }
}
