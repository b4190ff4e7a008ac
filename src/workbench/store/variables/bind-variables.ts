// Puts the values of query variables into a statement: as parameters, so that a value can never become
// SQL, or written into the text where the server or the user has to read the statement as a whole.

import { dialectFor } from '../../../shared/engines/sql-dialect'
import { isSecretVariable, type SavedVariableValue } from '../../../shared/settings/variable-values'
import { findVariables, hasPositionalParams, listVariables } from './find-variables'
import { validateVariableValue, type VariableValues } from './variable-value'

export interface BoundStatement {
  readonly sql: string
  readonly params: readonly (string | null)[]
  readonly paramNames: readonly string[] // the variable behind each parameter
}

/** The first thing that keeps the text from running, for the user; null when nothing does. */
export function variableProblem(
  sql: string,
  values: VariableValues,
  engine?: string | null,
): string | null {
  const names = listVariables(sql, engine)
  if (names.length > 0 && hasPositionalParams(sql, engine)) {
    return 'This statement uses $1-style parameters; variables cannot be mixed with them.'
  }
  for (const name of names) {
    const problem = Object.hasOwn(values, name) && validateVariableValue(values[name]!)
    if (problem) return `:${name} — ${problem}`
  }
  const missing = names.filter((name) => !Object.hasOwn(values, name))
  return missing.length > 0 ? `Fill in ${missing.map((name) => `:${name}`).join(', ')} first` : null
}

/**
 * Puts in values that have no problem. `isInline` says which are written into the text; the others become parameters.
 */
export function bindVariables(
  sql: string,
  values: VariableValues,
  engine: string | null | undefined,
  isInline: (name: string) => boolean,
): BoundStatement {
  const params: (string | null)[] = []
  const numbers = new Map<string, number>() // of the parameters, by name
  const bound: string[] = []
  let before = '' // the end of the text so far: searching all of it each time would take too long
  let copied = 0
  const add = (text: string) => {
    bound.push(text)
    before = (before + text).slice(-MOST_BEFORE)
  }
  for (const { name, start, end } of findVariables(sql, engine)) {
    const value = values[name]!
    add(sql.slice(copied, start))
    copied = end
    if ((engine ?? 'postgres') !== 'postgres' && isRowCount(before, value)) {
      add(value.value.trim())
      continue
    }
    if (value.mode === 'raw' || isInline(name)) {
      const text = value.mode === 'raw' ? value.value.trim() : sqlLiteral(value, engine)
      // A cast binds more tightly than a sign, so the number needs parentheses.
      const isCast = value.mode === 'number' && /^[+-]/.test(text) && sql.startsWith('::', end)
      if (isCast) add(`(${text})`)
      else add(joinsOperator(before.at(-1), text) ? ` ${text}` : text)
      continue
    }
    if (!numbers.has(name)) numbers.set(name, params.push(paramText(value)))
    add(`$${numbers.get(name)}`)
  }
  return { sql: bound.join('') + sql.slice(copied), params, paramNames: [...numbers.keys()] }
}

const MOST_BEFORE = 200 // characters, for LIMIT and its first number

/** The text with every value written in; unchanged when some value has a problem. */
export function inlineVariables(
  sql: string,
  values: VariableValues,
  engine?: string | null,
): string {
  if (variableProblem(sql, values, engine)) return sql
  return bindVariables(sql, values, engine, () => true).sql
}

/** The text as it may be stored and shown: with every value written in, except that secrets stay variables. */
export function inlineAllButSecrets(
  sql: string,
  values: VariableValues,
  engine?: string | null,
): string {
  const shown = Object.entries(values).map(([name, value]): [string, SavedVariableValue] => {
    return [name, isSecretVariable(name) ? { mode: 'raw', value: `:${name}` } : value]
  })
  return inlineVariables(sql, Object.fromEntries(shown), engine)
}

/** Whether the value is a number behind LIMIT or OFFSET, where most engines take nothing but bare digits. */
function isRowCount(before: string, { mode, value }: SavedVariableValue): boolean {
  const isDigits = mode === 'text' && /^\d+$/.test(value.trim())
  return (
    isDigits && /\b(?:(?:limit|offset|fetch\s+(?:first|next))\s+|limit\s+\d+\s*,\s*)$/i.test(before)
  )
}

function sqlLiteral(value: SavedVariableValue, engine: string | null | undefined): string {
  const text = paramText(value)
  if (text === null) return 'NULL'
  const isBare = value.mode === 'number' || value.mode === 'boolean'
  return isBare ? text : dialectFor(engine).quoteText(text)
}

function paramText({ mode, value }: SavedVariableValue): string | null {
  switch (mode) {
    case 'null':
      return null
    case 'boolean':
      return value.trim().toLowerCase()
    case 'number':
    case 'date':
      return value.trim()
    default:
      return value
  }
}

// Whether the value needs a blank before it. In x-:n, -5 would begin a comment, and in x!=:n it
// would make another operator.
function joinsOperator(before = '', text: string): boolean {
  return /[-+*/<>=~!@#%^&|?]/.test(before) && /^[-+*]/.test(text)
}
