// Splits a SQL text into pieces with the editor's colours, where there are too many texts for an editor each.

import { isSqlEngine, type SqlEngine } from '../../../shared/engines/engine-caps'
import {
  isComment,
  isDigit,
  isWordStart,
  spanEnd,
  sqlReading,
  wordEnd,
  type SqlReading,
} from '../../../shared/sql/sql-reading'
import { sqlWords } from '../../editor/sql-words'

export interface ColouredPiece {
  text: string
  readonly colour: string | undefined
}

const LONG_TEXT = 20_000 // characters; colouring a longer one at each key would be felt

/** The pieces together are the whole text, blanks included. */
export function colouredSql(sql: string, engine: string | null | undefined): ColouredPiece[] {
  if (sql.length > LONG_TEXT) return [{ text: sql, colour: undefined }]
  const reading = sqlReading(engine)
  const keywords = keywordsOf(isSqlEngine(engine) ? engine : 'postgres')
  const pieces: ColouredPiece[] = []
  for (let start = 0; start < sql.length;) {
    const { end, colour } = pieceAt(sql, start, reading, keywords)
    const text = sql.slice(start, end)
    const last = pieces.at(-1)
    if (last && last.colour === colour) last.text += text
    else pieces.push({ text, colour })
    start = end
  }
  return pieces
}

function pieceAt(
  sql: string,
  start: number,
  reading: SqlReading,
  keywords: ReadonlySet<string>,
): { end: number; colour: string | undefined } {
  const spanned = spanEnd(sql, start, reading)
  if (spanned !== start) {
    const end = spanned < 0 ? sql.length : spanned // it may not be closed yet
    if (isComment(sql, start)) return { end, colour: COMMENT }
    return { end, colour: '"`['.includes(sql[start]!) ? undefined : STRING }
  }
  const code = sql.charCodeAt(start)
  if (isWordStart(code)) {
    const end = wordEnd(sql, start)
    const isKeyword = keywords.has(sql.slice(start, end).toLowerCase())
    return { end, colour: isKeyword ? KEYWORD : undefined }
  }
  return { end: start + 1, colour: isDigit(code) ? NUMBER : undefined }
}

const KEYWORD = 'text-(--code-keyword)'
const STRING = 'text-(--code-string)'
const NUMBER = 'text-(--code-number)'
const COMMENT = 'text-(--code-comment)'

const keywordSets = new Map<SqlEngine, ReadonlySet<string>>()

function keywordsOf(engine: SqlEngine): ReadonlySet<string> {
  const known = keywordSets.get(engine) ?? new Set(sqlWords(engine).keywords)
  keywordSets.set(engine, known)
  return known
}
