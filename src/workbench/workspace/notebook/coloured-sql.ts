// Splits a SQL text into pieces with the editor's colours, where there are too many texts for an editor each.

import { isSqlEngine, type SqlEngine } from '../../../shared/engines/engine-caps'
import { SqlPieces } from '../../../shared/sql/sql-pieces'
import { isDigit, sqlReading } from '../../../shared/sql/sql-reading'
import { sqlWords } from '../../editor/sql-words'

export interface ColouredPiece {
  text: string
  readonly colour: string | undefined
}

const LONG_TEXT = 20_000 // characters; colouring a longer one at each key would be felt

/** The pieces together are the whole text, blanks included. */
export function colouredSql(sql: string, engine: string | null | undefined): ColouredPiece[] {
  if (sql.length > LONG_TEXT) return [{ text: sql, colour: undefined }]
  const keywords = keywordsOf(isSqlEngine(engine) ? engine : 'postgres')
  const coloured: ColouredPiece[] = []
  const pieces = new SqlPieces(sql, sqlReading(engine))
  while (pieces.next()) {
    const text = sql.slice(pieces.start, pieces.end)
    const colour = colourOf(pieces.kind, text, keywords)
    const last = coloured.at(-1)
    if (last && last.colour === colour) last.text += text
    else coloured.push({ text, colour })
  }
  return coloured
}

function colourOf(
  kind: SqlPieces['kind'],
  text: string,
  keywords: ReadonlySet<string>,
): string | undefined {
  switch (kind) {
    case 'comment':
      return COMMENT
    case 'quoted':
      return '"`['.includes(text[0]!) ? undefined : STRING
    case 'word':
      return keywords.has(text.toLowerCase()) ? KEYWORD : undefined
    case 'other':
      return isDigit(text.charCodeAt(0)) ? NUMBER : undefined
  }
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
