// What does the user mean by the default of a column? `hello` is a text and `now()` a call, though both are
// typed without quotation marks.

import { singleQuoted } from '../../../shared/engines/text-literals'
import { DdlError } from '../../../shared/sql/postgres-names'
import { checkExpression } from './check-expression'
import { typeCategory } from './type-category'

const KEPT_WORDS = new Set(
  (
    'null true false default current_date current_time current_timestamp localtime localtimestamp ' +
    'current_user session_user'
  ).split(' '),
)
const NUMBER = /^[+-]?(\d+(?:\.\d*)?|\.\d+)(e[+-]?\d+)?$/i
const NUMBER_AS_WRITTEN = /^-?(0|[1-9]\d*)(\.\d+)?$/ // the server would shorten 0049 and +49
// As a text, the server would read such a word once, and store that day for good.
const MOMENTS = new Map([
  ['now', 'now()'],
  ['today', 'CURRENT_DATE'],
  ['tomorrow', 'CURRENT_DATE + 1'],
  ['yesterday', 'CURRENT_DATE - 1'],
])
const READ_FROM_TEXT = ['text', 'datetime', 'uuid', 'json']

/** The expression for a default that was typed for a column of this type. */
export function defaultSql(typed: string, type: string): string {
  const text = typed.trim()
  if (text === '') throw new DdlError('Default is empty')
  const category = typeCategory(type)
  if (KEPT_WORDS.has(text.toLowerCase())) return text
  const [, , word = ''] = /^('?)([a-z]+)\1$/i.exec(text) ?? []
  const moment = category === 'datetime' ? MOMENTS.get(word.toLowerCase()) : undefined
  if (moment) return moment
  if (NUMBER.test(text) && (category !== 'text' || NUMBER_AS_WRITTEN.test(text))) return text
  const isText = !looksLikeExpression(text) && READ_FROM_TEXT.includes(category)
  return isText ? textLiteral(text) : checkExpression(text, 'Default')
}

/**
 * Prepares a default that the server wrote for `defaultSql`. It gets brackets where it could be taken for a
 * text: the server writes USER and ARRAY[1] without any.
 */
export function catalogDefault(expression: string): string {
  const isClear =
    KEPT_WORDS.has(expression.toLowerCase()) ||
    NUMBER.test(expression) ||
    looksLikeExpression(expression)
  return isClear ? expression : `(${expression})`
}

export function textLiteral(text: string): string {
  if (text.includes('\0')) throw new DdlError('Text contains a NUL character')
  return singleQuoted(text)
}

function looksLikeExpression(text: string): boolean {
  return /^'.*'$/s.test(text) || text.includes('(') || text.includes('::')
}
