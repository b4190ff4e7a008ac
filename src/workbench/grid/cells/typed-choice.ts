// What do typed letters choose where a value is not written but chosen? The first letter has opened the
// editor already, and counts: without it "open" would end as "pending".

import type { SmartEditorKind } from './cell-type'
import type { BoolWords } from './bool-words'

/** What the editor begins with when a typed character opened it; undefined for the value of the cell. */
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
      return typed
    case 'enum':
      return labelTyped(labels ?? [], typed, null)
    case 'bool':
      return { t: whenTrue, f: whenFalse }[typed.toLowerCase()]
    case 'json':
    case 'array':
    case 'bytea':
    case 'text':
      return undefined
  }
}

/** The first label that begins so. One letter again and again goes through all that begin with it. */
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
