// Walks through a SQL text in pieces: whole words, what stands in quotes, comments, and single other characters.
// Who looks for something in SQL does it here, so that a quote or a keyword within a piece is never taken for one.

import {
  isComment,
  isSpace,
  isWordStart,
  spanEnd,
  standsAlone,
  wordEnd,
  type SqlReading,
} from './sql-reading'

export class SqlPieces {
  kind: 'word' | 'quoted' | 'comment' | 'other' = 'other'
  start = 0
  isOpen = false // what is quoted, or the comment, never closes and ends with the text

  constructor(
    private readonly sql: string,
    private readonly reading: SqlReading,
    public end = 0, // may be set, to go on elsewhere: behind a whole number, for example
  ) {}

  /** Moves on to the next piece; false at the end. The pieces together are the whole text. */
  next(): boolean {
    const { sql, end: start } = this
    if (start >= sql.length) return false
    this.start = start
    const code = sql.charCodeAt(start)
    const end = standsAlone(code) ? start : spanEnd(sql, start, this.reading)
    if (end !== start) {
      this.kind = isComment(sql, start) ? 'comment' : 'quoted'
      this.isOpen = end < 0
      this.end = end < 0 ? sql.length : end
    } else if (isWordStart(code)) {
      this.kind = 'word'
      this.end = wordEnd(sql, start)
    } else {
      this.kind = 'other'
      this.end = start + 1
    }
    return true
  }

  /** The same without the blanks between pieces. Wide ones are left out too, which otherwise begin a word. */
  nextBehindBlanks(): boolean {
    let { end } = this
    while (isSpace(this.sql.charCodeAt(end))) end++
    this.end = end
    return this.next()
  }
}
