// What the model learns of the user's answer to a card. Rows and the database's own words only reach it
// where the user allows rows to leave.

import type { AiActionResult } from '../../../shared/ai/agent-actions'
import { memoryRef } from '../../../shared/ai/memory-prompt'
import type { MaskableColumn } from '../../../shared/masking/masked-columns'
import { errorForModel } from '../../../shared/redaction/error-for-model'
import type { Row } from '../../../shared/results/query-result'
import { serializeAiToolRows } from '../tools/tool-result'
import { describeDbErrorSafely } from './describe-db-error-safely'

const LONGEST_NOTE = 500
const LONGEST_SHORT_NOTE = 300

export interface ShapeRules {
  readonly rowData: boolean
  readonly schema: boolean // column names may leave
  readonly released: readonly string[] // what the database's words may quote
  readonly maskRows: (columns: readonly MaskableColumn[], rows: readonly Row[]) => readonly Row[]
  readonly maskNames: (columns: readonly MaskableColumn[]) => readonly string[]
}

/**
 * Builds the answer in layers: outcome and note are in every result, a row count and perhaps
 * column names join them when rows may not leave, and masked rows when they may. An answer without
 * data ends after the first layer.
 */
export function shapeAgentActionResult(
  answer: AiActionResult,
  { rowData, schema, released, maskRows, maskNames }: ShapeRules,
): string {
  const { outcome, data } = answer
  // Leaving out the released words is the signal by which noteFor picks the safe description of a
  // database error over its redacted text.
  const note = noteFor(answer, rowData ? released : undefined)
  const base = { outcome, ...(note && { note }) }
  if (!data) return JSON.stringify(base)
  const { columns: names, dataTypes = [], sources = [], pivotedFrom = [] } = data
  const { rows, rowCount, isCut } = data
  // The optional lists run parallel to the names and are matched by index, with an empty type or
  // source list for a gap. The key pivotedFrom is set only for a real value, because the branch
  // without row data tests for the key's presence.
  const columns = names.map((name, index) => {
    const pivoted = pivotedFrom[index]
    return {
      name,
      dataTypeName: dataTypes[index] ?? '',
      sources: sources[index] ?? [],
      ...(pivoted != null && { pivotedFrom: pivoted }),
    }
  })
  if (!rowData) {
    // The name of a pivoted column comes out of the rows, so it counts as row data: names region
    // and 2023, the second one pivoted, leave as region and (a value).
    const known = columns.map((column) => ('pivotedFrom' in column ? HIDDEN_VALUE : column.name))
    const truncated = isCut && { truncated: true } // there are more rows than rowCount says
    return JSON.stringify({ ...base, ...(schema && { columns: known }), rowCount, ...truncated })
  }
  // Masking works on the columns under their original names; the names that the model sees come
  // from maskNames.
  const masked = maskRows(columns, rows)
  const known = { columns: maskNames(columns), rowCount, isCut, extra: base }
  return serializeAiToolRows({ ...known, rows: masked })
}

const HIDDEN_VALUE = '(a value)'

function noteFor(
  { outcome, note = '', dbError }: AiActionResult,
  released?: readonly string[],
): string {
  // A note that is no failure keeps its line breaks and is only cut at 500 characters, while a
  // failure is reduced to its first line.
  if (outcome !== 'failed') return note.trim().slice(0, LONGEST_NOTE)
  // Ketrel's own words tell the model what to mend, and quote only what it has sent.
  if (!dbError) return firstLine(note).slice(0, LONGEST_NOTE)
  if (!released) return describeDbErrorSafely(dbError)
  // The error is redacted as a whole and cut afterwards, since a value that the cut had split
  // might no longer be recognised.
  return firstLine(errorForModel(dbError, released)).slice(0, LONGEST_NOTE)
}

function firstLine(text: string): string {
  // Trimming first keeps leading blank lines from yielding an empty result, and trimEnd also drops
  // the carriage return of a Windows line end. Splitting gives at least one element, even for an
  // empty text.
  return text.trim().split('\n', 1)[0]!.trimEnd()
}

export function defaultActionResult({ outcome, note, data }: AiActionResult): string {
  const { columns, rowCount } = data ?? {}
  // JSON.stringify drops undefined members, so an answer without data has neither columns nor
  // rowCount.
  return JSON.stringify({ outcome, ...(note && { note }), columns, rowCount })
}

export function memoryActionResult(
  name: 'remember' | 'forget',
  { outcome, note, memoryId }: AiActionResult,
): string {
  switch (outcome) {
    case 'applied':
      if (name === 'forget') return JSON.stringify({ forgotten: true })
      return JSON.stringify({ remembered: true, ...(memoryId && { id: memoryRef(memoryId) }) })
    case 'failed':
      // An empty note gets the default sentence too, so the model is never handed an empty error.
      return JSON.stringify({
        error: (note || 'The note was not saved.').slice(0, LONGEST_SHORT_NOTE),
      })
    case 'rejected':
    case 'cancelled':
      return JSON.stringify({ outcome, ...(note && { note: note.slice(0, LONGEST_SHORT_NOTE) }) })
  }
}
