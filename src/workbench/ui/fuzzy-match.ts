// Which names does a typed search mean, and which of them first? "cusord" finds customer_orders.

/** The higher the score, the better the match; undefined when the text does not hold the query in order. */
export function fuzzyMatch(query: string, text: string): { readonly score: number } | undefined {
  const wanted = query.trim().toLowerCase()
  if (wanted === '') return { score: 0 }
  const lower = text.toLowerCase()
  const at = lower.indexOf(wanted)
  if (at < 0) return matchInOrder(wanted, text, lower)
  const isWhole = lower.length === wanted.length
  const place = (at === 0 ? 500 : 0) + (isWhole ? 1000 : isWordStart(text, at) ? 200 : 0)
  return { score: 1000 - 2 * at - (lower.length - wanted.length) + place }
}

/** Best first; equal ones keep their order. A blank query keeps them all. */
export function fuzzyFilter<Item>(
  items: readonly Item[],
  query: string,
  textOf: (item: Item) => string,
): Item[] {
  if (query.trim() === '') return [...items]
  const scoreOf = scoresFor(query)
  return items
    .flatMap((item) => {
      const score = scoreOf(textOf(item))
      return score === undefined ? [] : [{ item, score }]
    })
    .sort((a, b) => b.score - a.score)
    .map(({ item }) => item)
}

/** Of columns, the one whose whole name was typed comes first, however long the name of its type is. */
export function namedFirst<Item extends { readonly name: string }>(
  items: readonly Item[],
  typed: string,
  textOf: (item: Item) => string,
): Item[] {
  const isNamed = ({ name }: Item) => name.toLowerCase() === typed.trim().toLowerCase()
  return fuzzyFilter(items, typed, textOf).sort((a, b) => +isNamed(b) - +isNamed(a))
}

let latest: { query: string; scores: Map<string, number | undefined> } | undefined

/** Compares each text only once with the latest query: thousands of schemas may have tables of the same names. */
export function scoresFor(query: string): (text: string) => number | undefined {
  if (latest?.query !== query) latest = { query, scores: new Map() }
  const { scores } = latest
  return (text) => {
    if (!scores.has(text)) scores.set(text, fuzzyMatch(query, text)?.score)
    return scores.get(text)
  }
}

/** Matches letter by letter, and prefers the start of a later word to the middle of this one. */
function matchInOrder(
  wanted: string,
  text: string,
  lower: string,
): { readonly score: number } | undefined {
  let score = -Math.floor(text.length / 4)
  let before = -1
  for (let i = 0; i < wanted.length; i++) {
    const letter = wanted[i]!
    let at = lower.indexOf(letter, before + 1)
    if (at < 0) return undefined
    const follows = i > 0 && at === before + 1
    if (!follows) {
      const start = wordStartOf(letter, text, lower, at)
      if (start !== undefined && canMatch(wanted, i + 1, lower, start + 1)) at = start
    }
    if (follows) score += 15
    else if (i > 0) score -= Math.min(10, at - before - 1)
    if (isWordStart(text, at)) score += 10
    if (i === 0 && at === 0) score += 20
    before = at
  }
  return { score }
}

function wordStartOf(
  letter: string,
  text: string,
  lower: string,
  from: number,
): number | undefined {
  for (let at = from; at >= 0; at = lower.indexOf(letter, at + 1)) {
    if (isWordStart(text, at)) return at
  }
  return undefined
}

/** Whether the rest of the query occurs, in order, in the rest of the text. */
function canMatch(query: string, queryFrom: number, lower: string, textFrom: number): boolean {
  let at = textFrom
  for (const letter of query.slice(queryFrom)) {
    at = lower.indexOf(letter, at) + 1
    if (at === 0) return false
  }
  return true
}

/** Whether a word starts here: with the first letter, behind a separator, or with a capital after a small letter. */
function isWordStart(text: string, at: number): boolean {
  const before = text[at - 1]
  const letter = text[at] ?? ''
  if (before === undefined || BOUNDARY.test(before)) return true
  return before === before.toLowerCase() && letter !== letter.toLowerCase()
}

const BOUNDARY = /[\s_\-.:/]/
