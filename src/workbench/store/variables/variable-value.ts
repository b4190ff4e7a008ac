// What may stand in the field of a query variable, and how it reaches the server.

import {
  isSecretVariable,
  type SavedVariableValue,
  type VariableValues,
} from '../../../shared/settings/variable-values'

export type { VariableValues }

export const EMPTY_VARIABLE_VALUE: SavedVariableValue = { mode: 'text', value: '' }

/** What is wrong with a value, for the user; null when nothing is. */
export function validateVariableValue({ mode, value }: SavedVariableValue): string | null {
  const text = value.trim()
  switch (mode) {
    case 'null':
    case 'text':
      return null
    case 'number':
      return NUMBER.test(text) ? null : 'Enter a number'
    case 'date':
      return DATE.test(text) ? null : 'Use YYYY-MM-DD or YYYY-MM-DD HH:MM:SS'
    case 'boolean':
      return /^(?:true|false)$/i.test(text) ? null : 'Choose true or false'
    case 'raw':
      return text ? null : 'Enter SQL (an identifier or expression)'
  }
}

const NUMBER = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i
const DATE = /^\d{4}-\d\d-\d\d(?:[ T]\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d(?::?\d\d)?)?)?$/

/**
 * What may be stored, in settings or in files that others read: no secrets, and only the values of these names. A tab
 * also keeps those of names that are no longer in its text.
 */
export function pruneVariableValues(
  values: VariableValues,
  names: readonly string[],
): Record<string, SavedVariableValue> {
  const kept = names.filter((name) => Object.hasOwn(values, name) && !isSecretVariable(name))
  return Object.fromEntries(kept.map((name) => [name, values[name]!]))
}

/** The values that no record may hold, by the names of their variables; undefined when there are none. */
export function secretsAmong(
  names: readonly string[],
  values: VariableValues,
): Record<string, string> | undefined {
  const secrets = names.flatMap((name) => {
    const { mode = 'null', value = '' } = (isSecretVariable(name) && values[name]) || {}
    if (mode === 'null' || mode === 'boolean' || !value.trim()) return []
    return [[name, mode === 'text' ? value : value.trim()] as const] // as it is written into the statement
  })
  return secrets.length > 0 ? Object.fromEntries(secrets) : undefined
}
