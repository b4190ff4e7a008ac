// What does typing a closing bracket or quote do? The editor closes each by itself. When the user types it too, the
// caret steps over the one that stands there already, wherever Enter has moved it meanwhile. The text alone answers,
// so nothing has to be remembered.

import { readTokens, type SqlToken } from './completion/read-tokens'

const openings: Readonly<Record<string, string>> = { ')': '(', ']': '[', '}': '{' }

/**
 * Returns the place behind the sign that the caret steps over; 'alone' if the sign is added without another one to
 * close it; undefined if the editor decides.
 */
export function typedClosing(
  text: string,
  caret: number,
  sign: string,
  engine: string | null | undefined,
): number | 'alone' | undefined {
  const opening = openings[sign]
  const place = opening ? text.slice(caret).search(/\S/) + caret : caret
  if (opening ? text[place] !== sign : !mayCloseQuote(text, caret, sign)) return undefined
  const tokens = readTokens(text, engine)
  const at = tokens.findIndex(({ end }) => end > caret)
  const last = tokens.at(-1)
  const around = last?.isOpen ? (tokens[at] ?? last) : tokens[at]
  const isInside = around !== undefined && around.start < caret

  if (isInside && text[around.start] === '$' && around.kind === 'value') {
    // The body of a function is code of its own.
    const tag = /^\$\w*\$/.exec(text.slice(around.start))?.[0].length ?? 0
    const start = around.start + tag
    const end = around.isOpen ? around.end : around.end - tag
    if (tag === 0 || caret < start || caret > end) return undefined
    const stepped = typedClosing(text.slice(start, end), caret - start, sign, engine)
    return typeof stepped === 'number' ? start + stepped : stepped
  }
  if (opening) {
    const isExtra = !isInside && isClosed(statementAt(tokens, at), opening, sign)
    return isExtra ? place + 1 : undefined
  }
  if (!isInside || around.kind === 'comment' || text[around.start] !== sign) return undefined
  if (around.isOpen) return around.kind === 'name' ? 'alone' : undefined
  // The editor itself steps over a quote, but not after a backslash, even if that is an ordinary letter as in
  // ESCAPE '\', nor on a later line of the text.
  const endsHere = text[caret] === sign && around.end === caret + 1
  const isLater = text.slice(around.start, caret).includes('\n')
  return endsHere && (isLater || text[caret - 1] === '\\') ? caret + 1 : undefined
}

/** Whether reading the whole text is worth while, as it is not for most quotes. */
function mayCloseQuote(text: string, caret: number, quote: string): boolean {
  const line = text.slice(text.lastIndexOf('\n', caret - 1) + 1, caret)
  const isOpenedHere = line.split(quote).length % 2 === 0
  if (text[caret] === quote) return line.endsWith('\\') || !isOpenedHere
  return quote !== "'" && isOpenedHere
}

/** Returns the signs and words between the semicolons around a token. */
function statementAt(tokens: readonly SqlToken[], at: number): readonly SqlToken[] {
  const isEnd = ({ text }: SqlToken) => text === ';'
  const next = tokens.findIndex((token, index) => index >= at && isEnd(token))
  return tokens.slice(tokens.slice(0, at).findLastIndex(isEnd) + 1, next < 0 ? tokens.length : next)
}

/** Whether no bracket is open. One closing bracket too many may belong to another statement. */
function isClosed(tokens: readonly SqlToken[], opening: string, closing: string): boolean {
  const count = (sign: string) => tokens.filter((token) => isSign(token, sign)).length
  return count(opening) <= count(closing)
}

function isSign({ kind, text }: SqlToken, sign: string): boolean {
  return kind === 'sign' && text === sign
}
