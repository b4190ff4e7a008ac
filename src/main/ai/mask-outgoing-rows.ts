// Which values may a model or another program see? A model sees what the audience of a presentation sees; so
// does an MCP client, unless its connection says differently.

import { uniqueColumnKeys } from '../../shared/exports/json-record'
import { maskResultRows } from '../../shared/masking/mask-result-rows'
import { maskField } from '../../shared/masking/mask-within'
import type { MaskableColumn } from '../../shared/masking/masked-columns'
import type { ColumnMeta, Row } from '../../shared/results/query-result'
import type { SettingsStore } from '../store/store'

export function maskRowsForAi(
  settings: Pick<SettingsStore, 'read'>,
  connectionId: string,
  columns: readonly MaskableColumn[],
  rows: readonly Row[],
): readonly Row[] {
  const { maskStyle, maskRules } = settings.read()
  return maskResultRows(columns, rows, { style: maskStyle, rules: maskRules[connectionId] })
}

/** Masks what is no table: the hits of a search, or a single value under the name that it is known by. */
export function maskDocumentForAi(
  settings: Pick<SettingsStore, 'read'>,
  connectionId: string,
  value: unknown,
  name = '',
): unknown {
  const { maskStyle, maskRules } = settings.read()
  return maskField(name, value, { style: maskStyle, rules: maskRules[connectionId] })
}

/**
 * Returns a name of its own for each column, since a join may give two of one name. A name may itself be a
 * value, and is then masked as one.
 */
export function namesForAi(
  settings: Pick<SettingsStore, 'read'>,
  connectionId: string,
  columns: readonly MaskableColumn[],
): string[] {
  const masked = columns.map(({ name, pivotedFrom }) => ({
    name:
      pivotedFrom === undefined
        ? name
        : String(maskDocumentForAi(settings, connectionId, name, pivotedFrom)),
  }))
  return uniqueColumnKeys(masked)
}

export function maskForMcp(
  settings: Pick<SettingsStore, 'read'>,
  connectionId: string,
  columns: readonly ColumnMeta[],
  rows: readonly Row[],
): readonly Row[] {
  const { connectionMcpUnmasked, maskStyle, maskRules } = settings.read()
  if (connectionMcpUnmasked[connectionId]) return rows
  return maskResultRows(columns, rows, { style: maskStyle, rules: maskRules[connectionId] })
}
