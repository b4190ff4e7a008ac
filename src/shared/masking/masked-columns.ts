// Which columns of a result hold what an audience, a model or another program should not see?

import { NO_COLUMN, type ColumnMeta, type ColumnSource } from '../results/query-result'
import type { MaskRule } from '../settings/settings-shape'
import { EMPTY_MASK_RULES, namesColumn } from './mask-rules'
import { namesMany, sensitiveKindByName, type SensitiveKind } from './sensitive-name'
import { sensitiveKindBySamples } from './sensitive-values'

const SAMPLE_ROWS = 25

export interface ColumnMask {
  readonly kind: SensitiveKind
  readonly reason: 'rule' | 'name' | 'values'
}

/** By index among the columns; those without an entry are shown as they are. */
export type MaskedColumns = ReadonlyMap<number, ColumnMask>

/** A column of which perhaps only the name is known, as in the answer to an assistant's action. */
export type MaskableColumn = Pick<ColumnMeta, 'name'> & Partial<ColumnMeta>

/**
 * `sampleOf` is only asked for the columns that neither a rule nor their name decides. An alias hides nothing:
 * all columns count from which the values may come, unless the user has called the alias harmless.
 */
export function resolveMaskedColumns(
  columns: readonly MaskableColumn[],
  sampleOf: (index: number) => readonly (string | null | undefined)[],
  rules: MaskRule = EMPTY_MASK_RULES,
): MaskedColumns {
  const masks = new Map<number, ColumnMask>()
  columns.forEach(({ name, sourceName = name, sources = [], dataTypeName = '' }, index) => {
    if (namesColumn(rules.plain, name)) return
    const possible = [{ name }, { name: sourceName }, ...sources].filter(
      (source) => !namesColumn(rules.plain, source.name),
    )
    const kinds = new Set(possible.flatMap((source) => sensitiveKindOf(source, dataTypeName) ?? []))
    // A number that comes from no column is a count: count(*) AS tokens.
    const isCount = sources.length === 1 && sources[0]!.name === NO_COLUMN && isNumber(dataTypeName)
    if (isCount) kinds.clear()
    const byName = kinds.size > 1 ? 'secret' : [...kinds][0] // of one that may be another, nothing is shown
    if (possible.some((source) => namesColumn(rules.sensitive, source.name))) {
      masks.set(index, { kind: byName ?? 'custom', reason: 'rule' })
    } else if (byName) {
      masks.set(index, { kind: byName, reason: 'name' })
    } else if (!COUNTED.test(dataTypeName) && !NO_TEXT.test(dataTypeName)) {
      const kind = sensitiveKindBySamples(sampleOf(index))
      const isVersion = kind === 'ip' && /version/i.test(name) // such as 25.8.1.1
      if (kind && !isVersion) masks.set(index, { kind, reason: 'values' })
    }
  })
  return masks
}

/**
 * Of a computed value, only a text that was made from a password or another secret counts. Others give little away,
 * such as the year of a birth.
 */
function sensitiveKindOf(
  { name, use }: ColumnSource,
  dataTypeName: string,
): SensitiveKind | undefined {
  const isCount = COUNTED.test(dataTypeName) && namesMany(name)
  const kind = isCount ? undefined : sensitiveKindByName(name)
  if (use === undefined || kind === undefined) return kind
  if (COUNTED.test(dataTypeName)) return undefined
  if (use === 'possible') return 'secret'
  return kind === 'password' || kind === 'secret' ? kind : undefined
}

const isNumber = (type: string) => type === '' || COUNTED.test(type) // SQLite has none for what is computed

/** The types of numbers and times. */
export const COUNTED =
  /^(?:(?:nullable|lowcardinality)\()*(?:u?(?:tiny|small|medium|big|huge)?int|float|double|real|num|dec|bool|date|time)/i
const NO_TEXT = /^(?:bytea|uuid|oid|money|year|bit)\b/i

/** Returns the first texts of a column, without its empty cells. */
export function sampleColumn(
  rows: readonly (readonly unknown[])[],
  index: number,
  toText: (value: unknown) => string | null | undefined,
): string[] {
  const texts: string[] = []
  for (const row of rows) {
    const value = row[index]
    const text = value === null || value === undefined || value === '' ? '' : toText(value)
    if (text && texts.push(text) === SAMPLE_ROWS) break
  }
  return texts
}
