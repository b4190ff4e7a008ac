// A value of a cell as it is shown in full: a document taken apart into its members, anything else as text.

import { isContainer, readJson, writeJson, type JsonValue } from '../cells/json-document'
import { baseType } from '../cells/type-name'
import type { CellText } from '../grid/cell-display'

export interface ShownValue {
  readonly text: CellText // as the grid has it, masked where the grid masks it
  readonly typeName: string
  readonly isStructured?: boolean // the server sent a list or a record
}

/** Undefined for what has no members. */
export function documentOf({ text, typeName, isStructured }: ShownValue): JsonValue | undefined {
  if (!text || !(isStructured || /^jsonb?$/.test(baseType(typeName)))) return undefined
  const document = readJson(text)
  return document !== undefined && isContainer(document) ? document : undefined
}

/** With a document on lines of its own. */
export function formatValue(value: ShownValue): string {
  const document = documentOf(value)
  return document === undefined ? (value.text ?? '') : writeJson(document, { isPretty: true })
}
