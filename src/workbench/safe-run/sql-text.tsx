/*
 * Draws SQL as one truncated line with coloured words, strings and other tokens. The text is
 * tokenized, neighbouring tokens of the same tone are joined into pieces, and each piece becomes a
 * span.
 */
import { useMemo } from 'react'
import { tokenize } from '../../shared/sql/tokenize'
import type { DmlToken } from '../../shared/sql/tokenize'
import { sqlWords } from '../editor/sql-words'
import { cn } from '../ui/cn'

const MAX_LINE_CHARS = 600 // wider than any screen
const MAX_TITLE_CHARS = 2_000

/** A statement on one line, cut to the width. What its comments say, the editor shows. */
export function SqlLine({ sql, className }: { sql: string; className?: string }) {
  const pieces = useMemo(() => piecesOf(sql), [sql])
  return (
    <p
      title={sql.length > MAX_TITLE_CHARS ? `${sql.slice(0, MAX_TITLE_CHARS)}…` : sql}
      className={cn('truncate font-mono text-12/4.5', className)}
    >
      {pieces.map(({ text, tone }, index) => (
        <span key={index} className={tone}>
          {text}
        </span>
      ))}
    </p>
  )
}

interface Piece {
  text: string
  readonly tone: string | undefined
}

function piecesOf(sql: string): readonly Piece[] {
  const tokens = tokenize(sql)
  // Text that cannot be tokenized is shown as it is, without colour.
  if (!tokens) return [{ text: sql.slice(0, MAX_LINE_CHARS), tone: undefined }]
  const pieces: Piece[] = []
  let length = 0
  for (const [index, token] of tokens.entries()) {
    const end = tokens[index - 1]?.end
    // Whatever separated two tokens, line breaks included, becomes one space; touching tokens stay
    // together. So "id  =1" becomes "id =1".
    const gap = end !== undefined && end < token.start ? ' ' : ''
    const tone = toneOf(token)
    const last = pieces.at(-1)
    if (last && last.tone === tone) last.text += gap + token.text
    else pieces.push({ text: gap + token.text, tone })
    length += gap.length + token.text.length
    // Checked after adding, so the token that passes the limit is kept whole and the line can
    // exceed 600 characters.
    if (length > MAX_LINE_CHARS) break
  }
  return pieces
}

const { keywords } = sqlWords('postgres')
const keywordSet = new Set(keywords)

function toneOf({ type, lower }: DmlToken): string | undefined {
  if (type === 'string') return 'text-(--code-string)'
  if (type === 'word') return keywordSet.has(lower) ? 'text-(--code-keyword)' : undefined
  return type === 'other' ? 'text-(--code-number)' : undefined
}
