// Which plain statements does a DO block hold? Migrations wrap them in conditions and handlers, which are passed
// over: whatever may run counts.

import { splitSqlStatementRanges, type StatementRange } from '../../../shared/sql/split-statements'
import { dollarTagAt } from '../../../shared/sql/sql-reading'
import { tokenize } from '../../../shared/sql/tokenize'
import { TokenReader } from './token-reader'

/** Undefined when `code` is no such block, or one that cannot be read. Places are counted from its start. */
export function readBlock(code: string): StatementRange[] | undefined {
  if (!/^do\b/i.test(code)) return undefined
  const tokens = tokenize(code) ?? []
  const isOtherLanguage = tokens.some(
    ({ lower }, index) => lower === 'language' && tokens[index + 1]?.lower !== 'plpgsql',
  )
  const body = tokens.find(({ type }) => type === 'string')
  const tag = body && dollarTagAt(code, body.start)
  if (!body || !tag || isOtherLanguage) return undefined
  const begins = body.start + tag.length
  return splitSqlStatementRanges(code.slice(begins, body.end - tag.length), 'postgres').flatMap(
    ({ text, start, end }) => {
      const skipped = controlEnd(text)
      if (skipped === undefined) return []
      return { text: text.slice(skipped), start: begins + start + skipped, end: begins + end }
    },
  )
}

const THEN = new Set(['then'])
const LOOP = new Set(['loop'])

/** Where the statement behind BEGIN, IF … THEN, LOOP and the like starts; undefined when none does. */
function controlEnd(text: string): number | undefined {
  const tokens = tokenize(text)
  if (!tokens) return 0
  const reader = new TokenReader(text, tokens)
  while (reader.next) {
    if (reader.sees('<', '<')) {
      while (reader.next && !reader.take('>', '>')) reader.skip()
    } else if (['if', 'elsif', 'elseif', 'when', 'exception'].some((word) => reader.sees(word))) {
      reader.skipTo(THEN)
      reader.skip()
    } else if (['for', 'foreach', 'while'].some((word) => reader.sees(word))) {
      reader.skipTo(LOOP)
      reader.skip()
    } else if (reader.sees('declare') || reader.sees('end') || reader.sees('case')) return undefined
    else if (!['begin', 'else', 'loop'].some((word) => reader.take(word))) return reader.offset
  }
  return undefined
}
