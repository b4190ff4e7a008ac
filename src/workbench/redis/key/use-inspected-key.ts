// The details panel shows the selected element of a key, or the key itself where it has no elements.

import { useEffect } from 'react'
import type { RedisKeyValue } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { prettyJson } from '../../../shared/json-text'
import { formatBytes } from '../../base/format-bytes'
import { useWorkbench, type InspectedRow } from '../../store/use-workbench'
import { lastPart } from '../key-label'
import { formatTtl } from '../time-texts'
import { cellNote, cellText } from './cell-text'
import { valueName, type KeyViewModel } from './key-model'
import { VALUE_COLUMN, VALUE_ROW } from './use-key-masking'

export interface InspectedKey {
  readonly tabId: string
  readonly db: number
  readonly data: RedisKeyValue | null
  readonly model: KeyViewModel | null
  /**
   * An index into `model.rows`, counted from 0; null when no row is selected.
   */
  readonly selected: number | null
}

/**
 * Publishes to a single slot in the workbench store that all tabs share. Whenever an input
 * changes, the cleanup empties the slot before the next row is set.
 */
export function useInspectedKey({ tabId, db, data, model, selected }: InspectedKey): void {
  useEffect(() => {
    if (!data || !model) return
    // A key without elements is shown as its facts, in the one row that masking also refers to.
    // For a table it is the selected element, whose row number counts from 1: index 0 becomes row
    // 1.
    const row =
      model.kind !== 'table'
        ? {
            ...keyFacts(data, model, db),
            rowNumber: VALUE_ROW + 1,
            columnIndex: VALUE_COLUMN,
          }
        : selected === null
          ? undefined
          : { ...elementOf(model, selected), rowNumber: selected + 1, columnIndex: 0 }
    // A table without a selection publishes nothing; the cleanup of the former run has already
    // removed the old row.
    if (!row) return
    const { setInspectedRow } = useWorkbench.getState()
    setInspectedRow({ tabId, ...row })
    return () => {
      // Another tab may have filled the slot in the meantime, and its row must stay.
      if (useWorkbench.getState().inspectedRow?.tabId === tabId) setInspectedRow(null)
    }
  }, [tabId, db, data, model, selected])
}

type Facts = Pick<InspectedRow, 'columns' | 'row'>

/**
 * A note on the cell itself takes precedence over the type name of its column. An index beyond the
 * loaded rows gives an empty row instead of an error.
 */
function elementOf(model: Extract<KeyViewModel, { kind: 'table' }>, selected: number): Facts {
  const cells = model.rows[selected] ?? []
  return {
    columns: model.columns.map(({ name, typeName }, index) =>
      column(name, cellNote(cells[index] ?? null) ?? typeName, valueName(model, cells, index)),
    ),
    row: cells.map((cell) => (cell === null ? null : cellText(cell))),
  }
}

/**
 * The order of the facts is a contract: 'value' must stay at index 6, which is `VALUE_COLUMN`. A
 * fact inserted before it would make a reveal apply to the wrong column. The TTL is the one at the
 * time of reading and does not count down here.
 */
function keyFacts(data: RedisKeyValue, model: KeyViewModel, db: number): Facts {
  const { key, type, typeName, ttlMs, memoryBytes, encoding } = data
  const valueType = model.kind === 'string' ? (cellNote(model.cell) ?? 'text') : model.kind
  const facts: [name: string, typeName: string, value: string | null][] = [
    ['key', 'redis key', displayRedisKey(key)],
    ['type', 'redis type', typeName ?? type],
    ['db', 'database', `db${db}`],
    ['ttl', 'PTTL', ttlMs === null ? 'no expiry' : formatTtl(ttlMs)],
    ['memory', 'MEMORY USAGE', typeof memoryBytes === 'number' ? formatBytes(memoryBytes) : null],
    ['encoding', 'OBJECT ENCODING', encoding ?? null],
    ['value', valueType, valueText(model)],
  ]
  // The value goes by the last part of the key's name, because the word 'value' would tell masking
  // nothing about how sensitive it is.
  return {
    columns: facts.map(([name, typeName]) =>
      column(name, typeName, name === 'value' ? lastPart(displayRedisKey(key)) : name),
    ),
    row: facts.map(([, , value]) => value),
  }
}

/** Returns the value of a key without elements, as far as it was fetched; null for any other key. */
export function valueText(model: KeyViewModel): string | null {
  // JSON that `prettyJson` gives no result for is shown as it came, and a large value without a
  // preview counts as having no text.
  switch (model.kind) {
    case 'string':
      return cellText(model.cell)
    case 'json':
      return prettyJson(model.text) ?? model.text
    case 'large':
      return model.stub.preview ? cellText(model.stub.preview) : null
    case 'table':
    case 'error':
    case 'empty':
    case 'unsupported':
      return null
  }
}

/** `sourceName` is another name by which presentation mode decides whether to mask the value. */
function column(name: string, dataTypeName: string, sourceName: string) {
  return { name, dataTypeID: 0, dataTypeName, sourceName }
}
