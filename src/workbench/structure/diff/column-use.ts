// Does an expression that the server wrote use a column? A default cannot, so such an expression computes a
// column. The columns that it uses cannot be changed as long as that one exists.

import { tokenize, type DmlToken } from '../../../shared/sql/tokenize'

export function usesColumn(expression: string, names: ReadonlySet<string>): boolean {
  const tokens = tokenize(expression) ?? []
  let isType = false
  return tokens.some((token, at) => {
    const { type, text, lower } = token
    // Names are written in lower case or quoted; what is in capitals is a keyword.
    const isName = type === 'qident' || (type === 'word' && text === lower)
    if (text === ':' && tokens[at - 1]?.text === ':') isType = true
    else if (!isName && !PARTS_OF_TYPE.test(text)) isType = false
    if (!isName || isType || isFollowedBy(tokens, at, BEHIND_OTHER_NAMES)) return false
    return names.has(type === 'qident' ? text.slice(1, -1).replaceAll('""', '"') : text)
  })
}

const PARTS_OF_TYPE = /^[\d.()[\]]+$/ // character varying(20)[], "Own schema".mood
const BEHIND_OTHER_NAMES = /^(\(|=>|FROM)/ // a function, its argument, a part of a date

function isFollowedBy(tokens: readonly DmlToken[], at: number, pattern: RegExp): boolean {
  const [next, second] = tokens.slice(at + 1, at + 3)
  return next !== undefined && pattern.test(`${next.text}${second?.text ?? ''}`)
}
