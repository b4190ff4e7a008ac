// May a typed value be staged, and will the server take it? An error prevents it from being applied; a warning
// is only shown, since the server decides about every value.

import { parsePgArray } from './array-literal'
import type { CellType, SmartEditorKind } from './cell-type'
import { parseJson } from './json-fault'
import { isUuid, parseBool, validateScalar } from './scalar-text'
import { checkTemporal, splitTemporal } from './temporal-text'
import { arrayElementType, baseType } from './type-name'

export interface DraftCheck {
  readonly error?: string
  readonly warning?: string
}

export function checkDraft(
  kind: SmartEditorKind,
  typeName: string,
  enumLabels: readonly string[] | undefined,
  draft: string | null,
): DraftCheck {
  if (draft === null) return {}
  switch (kind) {
    case 'json': {
      const reading = parseJson(draft)
      return reading.ok ? {} : { error: `Invalid JSON: ${reading.error}` }
    }
    case 'array':
      return checkArray(typeName, enumLabels, draft)
    case 'date':
    case 'time':
    case 'timestamp':
    case 'timestamptz': {
      if (draft.trim() === '') return { warning: 'Empty — use NULL to clear the value.' }
      const warning = checkTemporal(temporalType(kind, typeName), draft)
      return warning === undefined ? {} : { warning }
    }
    case 'uuid':
      return draft === '' || isUuid(draft.trim())
        ? {}
        : { warning: 'Not a UUID — the server will reject it.' }
    case 'enum':
      return enumLabels?.includes(draft)
        ? {}
        : { error: `"${draft}" is not one of the enum labels` }
    case 'bool':
      return parseBool(draft) === undefined ? { error: 'Expected true or false' } : {}
    case 'bytea':
    case 'text':
      return {}
  }
}

/** Returns why the server will refuse a staged value, however it was entered; undefined when no reason is known. */
export function valueFault(
  { kind, checkedAs, labels }: CellType,
  text: string | null | undefined,
): string | undefined {
  if (text === null || text === undefined) return undefined
  switch (kind) {
    case 'date':
    case 'time':
    case 'timestamp':
    case 'timestamptz': {
      const type = temporalType(kind, checkedAs)
      return splitTemporal(text, type) && checkTemporal(type, text) // undefined for forms that the server may know
    }
    case 'text':
    case 'uuid':
      return validateScalar(checkedAs, text)
    default:
      return checkDraft(kind, checkedAs, labels, text).error
  }
}

export type TemporalKind = 'date' | 'time' | 'timestamp' | 'timestamptz'

export function temporalType(kind: TemporalKind, typeName: string): string {
  const isWithZone = ['timetz', 'time with time zone'].includes(baseType(typeName))
  return kind === 'time' && isWithZone ? 'timetz' : kind
}

function checkArray(
  typeName: string,
  enumLabels: readonly string[] | undefined,
  draft: string,
): DraftCheck {
  const reading = parsePgArray(draft)
  if (!reading.ok) return { warning: `Edited as text (${reading.reason}).` }
  const elementType = arrayElementType(typeName)
  for (const [index, element] of reading.elements.entries()) {
    const fault = element === null ? undefined : validateScalar(elementType, element, enumLabels)
    if (fault !== undefined) return { error: `Element ${index + 1}: ${fault}` }
  }
  return {}
}
