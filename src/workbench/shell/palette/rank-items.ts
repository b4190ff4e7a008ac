// Which entries match the typed text, and which come first? Whole names lead, then beginnings, beginnings of
// words, parts of words, and at last letters that merely occur in this order. Thousands of names are compared
// at each key press, so the query is prepared only once.

import type { PaletteEntry } from './palette-entry'

const SEPARATOR = /[\s._\-/:·()]/
const UNDERSCORE = '_'.charCodeAt(0)
const KEYWORD_LOSS = 5

interface Query {
  readonly text: string
  readonly words: readonly string[] // empty when one contains a separator, and so cannot begin a word
  readonly isWord: boolean
}

/** −1 for no match. */
export function scoreText(query: string, text: string): number {
  return score(readQuery(query), text.toLowerCase())
}

type Scored = Pick<PaletteEntry, 'label' | 'keywords' | 'boost'>

export function scoreItem(query: string, item: Scored): number {
  return scoreWithKeywords(readQuery(query), item)
}

export interface RankLimits<Group extends string> {
  readonly limit?: number
  readonly limitPerGroup?: Partial<Record<Group, number>>
}

/** Best first; equal ones keep their order. */
export function rankItems<Item extends Scored & { readonly group: string }>(
  query: string,
  items: readonly Item[],
  { limit = Infinity, limitPerGroup = {} }: RankLimits<Item['group']> = {},
): Item[] {
  const wanted = readQuery(query)
  // Thousands of matches share a few scores, so only the scores are sorted.
  const byScore = new Map<number, Item[]>()
  for (const item of items) {
    const score = scoreWithKeywords(wanted, item)
    if (score < 0) continue
    const equals = byScore.get(score)
    if (equals) equals.push(item)
    else byScore.set(score, [item])
  }

  const taken: Item[] = []
  const room: Partial<Record<string, number>> = { ...limitPerGroup }
  for (const [, equals] of [...byScore].sort(([a], [b]) => b - a)) {
    for (const item of equals) {
      if (taken.length >= limit) return taken
      const left = room[item.group]
      if (left === 0) continue
      if (left !== undefined) room[item.group] = left - 1
      taken.push(item)
    }
  }
  return taken
}

function readQuery(typed: string): Query {
  const text = typed.trim().toLowerCase()
  const parts = text.split(/\s+/)
  const words = parts.some((part) => SEPARATOR.test(part)) ? [] : parts
  return { text, words, isWord: words.length === 1 }
}

function scoreWithKeywords(query: Query, { label, keywords = [], boost = 0 }: Scored): number {
  let best = score(query, label.toLowerCase())
  for (const keyword of keywords) {
    if (keyword === label) continue
    const found = score(query, keyword.toLowerCase())
    if (found > 0) best = Math.max(best, found - KEYWORD_LOSS)
  }
  return best < 0 ? -1 : best + boost
}

/** `given` is in lower case. */
function score({ text: wanted, words, isWord }: Query, given: string): number {
  if (wanted === '') return 0
  if (given === wanted) return 1000
  const excess = Math.min(100, given.length - wanted.length)
  const at = given.indexOf(wanted)
  if (at === 0) return 900 - excess
  if (at > 0 && isWord && startsWord(given, wanted)) return 700 - excess
  if (words.length > 1 && words.every((word) => startsWord(given, word))) return 600
  if (at > 0) return 500 - Math.min(100, at)
  return scoreLetters(wanted, given)
}

function startsWord(text: string, beginning: string): boolean {
  for (let at = text.indexOf(beginning); at >= 0; at = text.indexOf(beginning, at + 1)) {
    if (isWordStart(text, at)) return true
  }
  return false
}

function scoreLetters(query: string, text: string): number {
  let score = 100
  let position = 0
  let run = 0 // how many letters matched without a gap
  for (let i = 0; i < query.length; i++) {
    const letter = query.charAt(i)
    if (letter === ' ') continue
    const at = text.indexOf(letter, position)
    if (at < 0) return -1
    run = at === position ? run + 1 : 0
    score += 1 + 2 * run + (isWordStart(text, at) ? 3 : 0)
    position = at + 1
  }
  return Math.min(300, score)
}

function isWordStart(text: string, at: number): boolean {
  if (at === 0) return true
  const code = text.charCodeAt(at - 1)
  // Letters and digits are tested first: they are the most common, and the regular expression is slow.
  if ((code >= 97 && code <= 122) || (code >= 48 && code <= 57)) return false
  return code === UNDERSCORE || SEPARATOR.test(text.charAt(at - 1))
}
