// How wide must a column be for its texts? Measuring is slow, so only the longest are measured.

import { MAX_COLUMN_PX, MIN_COLUMN_PX } from './visible-columns'

const SAMPLE_ROWS = 2_000
const MEASURED_TEXTS = 12
const MAX_MEASURED_CHARS = 400

export type MeasureText = (text: string) => number

export interface AutoFitOptions {
  readonly padding?: number
  readonly min?: number
  readonly max?: number
  readonly sampleRows?: number
  readonly headerExtra?: number // for the sort mark and the menu
  readonly measureHeader?: MeasureText
}

export function autoFitWidth(
  header: string,
  cellTexts: Iterable<string | null | undefined>,
  measure: MeasureText,
  {
    padding = 24,
    min = MIN_COLUMN_PX,
    max = MAX_COLUMN_PX,
    sampleRows = SAMPLE_ROWS,
    headerExtra = 48,
    measureHeader = measure,
  }: AutoFitOptions = {},
): number {
  const widest = Math.max(0, ...longestLines(cellTexts, sampleRows).map(measure))
  const wanted = Math.max(widest + padding, measureHeader(header) + headerExtra)
  return Math.round(Math.min(max, Math.max(min, wanted)))
}

function longestLines(texts: Iterable<string | null | undefined>, sampleRows: number): string[] {
  const lines: string[] = []
  let seen = 0
  for (const text of texts) {
    if (seen++ === sampleRows) break
    if (text) lines.push(firstLine(text))
  }
  return lines.sort((a, b) => b.length - a.length).slice(0, MEASURED_TEXTS)
}

function firstLine(text: string): string {
  const start = text.slice(0, MAX_MEASURED_CHARS)
  const end = start.indexOf('\n')
  return end < 0 ? start : start.slice(0, end)
}
