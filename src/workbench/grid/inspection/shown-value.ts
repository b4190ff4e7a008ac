// A value of a cell as it is shown in full: a document taken apart into its members, anything else as text.

import { isJsonDocument } from '../../../shared/results/is-json-document'
import { isContainer, readJson, writeJson, type JsonValue } from '../cells/json-document'
import type { CellText } from '../cell-display'

export interface ShownValue {
  readonly text: CellText // as the grid has it, masked where the grid masks it
  readonly typeName: string
  readonly isStructured?: boolean // the server sent a list or a record
}

export interface ReadValue {
  readonly document: JsonValue | undefined // undefined for what has no members
  readonly formatted: CellText // with a document on lines of its own
}

export function readValue({ text, typeName, isStructured }: ShownValue): ReadValue {
  const mayHaveMembers = isStructured || isJsonDocument(typeName)
  const document = text && mayHaveMembers ? readJson(text) : undefined
  return document !== undefined && isContainer(document)
    ? { document, formatted: writeJson(document, { isPretty: true }) }
    : { document: undefined, formatted: text }
}
