// Reads the rows of a CSV file that arrives in pieces of any size. Between two pieces only the
// unfinished row is kept.

import { withoutFormulaGuard } from '../exports/csv-text'
import type { ImportCsvOptions } from './import-job'

export type CsvCell = string | null

export class CsvParser {
  /** For each row of the latest answer, the line of the file on which it began. */
  rowLines: number[] = []
  /** The line on which the unfinished row began. */
  rowStartLine = 1

  private readonly delimiter: string
  private readonly quote: string // empty: no quoting
  private readonly nullString: string | null
  private readonly exported: ImportCsvOptions['exported']
  private readonly nullWord: boolean

  private rows: CsvCell[][] = []
  private row: CsvCell[] = []
  private field = ''
  private fieldQuoted = false
  private inQuotes = false
  private quotePending = false // a quote in a quoted field: it closes the field unless another follows
  private crPending = false // a line feed now belongs to the carriage return before it
  private rowHasContent = false
  private widest = 0 // the most fields in a row so far
  private lineNo = 1

  /** In a file that Ketrel has exported, NULL may also be the empty line of a single column. */
  constructor(options: Omit<ImportCsvOptions, 'header' | 'linesAbove'>) {
    const { delimiter, quote, nullString, exported, nullWord = false } = options
    if (delimiter.length !== 1) throw new Error('The delimiter must be one character')
    if (quote.length > 1) throw new Error('The quote must be one character or empty')
    if (quote === delimiter) throw new Error('Quote and delimiter must differ')
    this.delimiter = delimiter
    this.quote = quote
    this.nullString = nullString
    this.exported = exported
    this.nullWord = nullWord && nullString === ''
  }

  /** The rows that this piece of the file completes. */
  push(chunk: string): CsvCell[][] {
    this.startAnswer()
    let at = 0
    while (at < chunk.length) {
      at = this.inQuotes ? this.readQuoted(chunk, at) : this.readUnquoted(chunk, at)
    }
    return this.rows
  }

  /** The last row, when the file did not end with a line break. */
  end(): CsvCell[][] {
    this.startAnswer()
    if (this.inQuotes && !this.quotePending) {
      throw new Error('The file ends inside a quoted field (unbalanced quote)')
    }
    if (this.rowHasContent) this.endRow()
    return this.rows
  }

  private startAnswer(): void {
    this.rows = []
    this.rowLines = []
  }

  private readQuoted(chunk: string, start: number): number {
    if (this.quotePending) {
      this.quotePending = false
      if (chunk[start] !== this.quote) {
        this.inQuotes = false
        return start
      }
      this.field += this.quote
      return start + 1
    }
    const closing = chunk.indexOf(this.quote, start)
    const end = closing < 0 ? chunk.length : closing
    const text = chunk.slice(start, end)
    this.field += text
    for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) this.lineNo++
    this.quotePending = closing >= 0
    return closing < 0 ? end : closing + 1
  }

  private readUnquoted(chunk: string, start: number): number {
    const character = chunk[start]!
    const endsLineBreak = this.crPending && character === '\n'
    this.crPending = false
    if (endsLineBreak) return start + 1

    if (character === this.quote && this.field === '' && !this.fieldQuoted) {
      this.inQuotes = true
      this.fieldQuoted = true
      this.rowHasContent = true
      return start + 1
    }
    if (character === this.delimiter) {
      this.endField()
      this.rowHasContent = true
      return start + 1
    }
    if (character === '\n' || character === '\r') {
      this.endRow()
      this.lineNo++
      this.rowStartLine = this.lineNo
      this.crPending = character === '\r'
      return start + 1
    }
    const end = this.endOfPlainText(chunk, start + 1)
    this.field += chunk.slice(start, end)
    this.rowHasContent = true
    return end
  }

  private endOfPlainText(chunk: string, from: number): number {
    const delimiter = this.delimiter.charCodeAt(0)
    let at = from
    for (; at < chunk.length; at++) {
      const code = chunk.charCodeAt(at)
      if (code === delimiter || code === 10 || code === 13) break
    }
    return at
  }

  private endField(): void {
    const isNull = this.field === this.nullString || (this.nullWord && this.field === 'NULL')
    if (!this.fieldQuoted && isNull) this.row.push(null)
    else this.row.push(this.exported === 'guarded' ? withoutFormulaGuard(this.field) : this.field)
    this.field = ''
    this.fieldQuoted = false
  }

  /** An empty line is no row, unless it is the exported NULL of a single column. */
  private endRow(): void {
    const mayBeNull = this.exported && this.nullString === '' && this.widest === 1
    if (!this.rowHasContent && !mayBeNull) return
    this.endField()
    this.rows.push(this.row)
    this.rowLines.push(this.rowStartLine)
    this.widest = Math.max(this.widest, this.row.length)
    this.row = []
    this.rowHasContent = false
  }
}
