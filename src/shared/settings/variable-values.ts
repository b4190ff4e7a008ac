// The values that the user gave to query variables such as :name, and which of them are remembered for
// the next run.

import { z } from 'zod'
import { namesSecret } from '../masking/sensitive-name'

export const SavedVariableValue = z.object({
  mode: z.enum(['text', 'number', 'date', 'boolean', 'null', 'raw']), // raw is pasted in as SQL
  value: z.string().max(10_000), // as typed
})
export type SavedVariableValue = z.infer<typeof SavedVariableValue>

export type VariableValues = Readonly<Record<string, SavedVariableValue>> // by the names of the variables

// By variable name, without its colon or dollar sign; newest first. Shared by all connections.
export const VariableHistory = z.record(z.string(), z.array(z.string()))
export type VariableHistory = z.infer<typeof VariableHistory>

const REMEMBERED_VALUES = 8

/**
 * Whether a variable's name suggests a secret. Its values are not remembered, as the settings are stored in the clear.
 */
export function isSecretVariable(name: string): boolean {
  return /password|secret|token|api_?key/i.test(name) || namesSecret(name)
}

// The history after a run with these values: the same object when nothing changed, so that the caller
// can tell whether there is anything to save.
export function rememberVariableValues(
  history: VariableHistory,
  values: Readonly<Record<string, SavedVariableValue>>,
): VariableHistory {
  const changed: VariableHistory = {}
  for (const [name, { mode, value }] of Object.entries(values)) {
    if (mode === 'null' || value.trim() === '' || isSecretVariable(name)) continue
    const before = Object.hasOwn(history, name) ? (history[name] ?? []) : []
    const after = [value, ...before.filter((earlier) => earlier !== value)]
    after.length = Math.min(after.length, REMEMBERED_VALUES)
    if (after.length !== before.length || after.some((text, index) => text !== before[index])) {
      changed[name] = after
    }
  }
  // Earlier versions took fewer names for those of secrets.
  const kept = Object.entries(history).filter(([name]) => !isSecretVariable(name))
  const isSame = Object.keys(changed).length === 0 && kept.length === Object.keys(history).length
  return isSame ? history : { ...Object.fromEntries(kept), ...changed }
}
