// Which value do typed letters select in an editor where values are chosen? The letter that opened the editor
// counts as the first: without it, typing "open" would select "pending".

import type { SmartEditorKind } from './cell-type'
import type { BoolWords } from './bool-words'

/** Returns the value to start with when a typed character opened the editor; undefined to start with the cell's own. */
export function typedStart(
  kind: SmartEditorKind,
  typed: string | undefined,
  labels: readonly string[] | undefined,
  [whenTrue, whenFalse]: BoolWords,
): string | undefined {
  if (typed === undefined) return undefined
  switch (kind) {
    case 'date':
    case 'time':
    case 'timestamp':
    case 'timestamptz':
    case 'uuid':
    case 'json':
    case 'array':
      return typed
    case 'enum':
      return labelTyped(labels ?? [], typed, null)
    case 'bool':
      return { t: whenTrue, 1: whenTrue, f: whenFalse, 0: whenFalse }[typed.toLowerCase()]
    case 'bytea':
    case 'text':
      return undefined
  }
}

/** Returns the first label that begins with the typed text. A repeated letter goes through all that begin with it. */
export function labelTyped(
  labels: readonly string[],
  typed: string,
  current: string | null,
): string | undefined {
  const beginningWith = (start: string) =>
    labels.filter((label) => label.toLowerCase().startsWith(start.toLowerCase()))
  const [found] = beginningWith(typed)
  const letter = typed.slice(0, 1)
  if (found !== undefined || typed !== letter.repeat(typed.length)) return found
  const alike = beginningWith(letter)
  return alike[(alike.indexOf(current ?? '') + 1) % alike.length]
}
