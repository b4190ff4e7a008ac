// Reads a note into what can be drawn. A note may come from anybody in the team, so only these few forms mean
// anything, and the time it takes grows no faster than the text.

export type MarkdownBlock =
  | { readonly kind: 'heading'; readonly level: number; readonly content: Inline }
  | { readonly kind: 'p' | 'quote'; readonly content: Inline }
  | { readonly kind: 'ul' | 'ol'; readonly items: readonly Inline[] }
  | { readonly kind: 'code'; readonly text: string }
  | { readonly kind: 'hr' }

export type Inline = readonly InlineRun[]

/**
 * Text and code are leaves with a plain string, so marks inside code are never read. The other
 * kinds hold runs again and can nest.
 */
export type InlineRun =
  | { readonly kind: 'text' | 'code'; readonly text: string }
  | { readonly kind: 'strong' | 'em'; readonly content: Inline }
  | { readonly kind: 'link'; readonly href: string; readonly content: Inline }

const FENCE = '```'
const HEADING = /^(#{1,6})\s/
/**
 * The back reference asks for the same sign three times or more: `- - -` matches, `- * -` does
 * not. The first form also matches LIST_ITEM, so this has to be tested before it.
 */
const RULE = /^\s*([-*_])(?:\s*\1){2,}\s*$/
/**
 * The number is captured only for ordered items, which is how listKind tells the two kinds apart.
 * The lookahead also accepts an item with nothing after its marker and space.
 */
const LIST_ITEM = /^\s*(?:[-*+]|(\d+)\.)\s+(?=\S|$)/

export function parseMarkdown(text: string): MarkdownBlock[] {
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  const blocks: MarkdownBlock[] = []
  // The line to read next, shared by the loop below and `take`. Every branch has to move it on by
  // at least one line, or the loop would not end.
  let next = 0

  /** Takes lines for as long as `contentOf` accepts them. Returns their contents without the markers. */
  function take(contentOf: (line: string) => string | undefined): string[] {
    const taken: string[] = []
    for (; next < lines.length; next++) {
      const content = contentOf(lines[next]!)
      // The refused line is not consumed, so the next block starts with it.
      if (content === undefined) break
      taken.push(content)
    }
    return taken
  }

  while (next < lines.length) {
    const line = lines[next]!
    const level = HEADING.exec(line)?.[1]?.length
    if (line.trim() === '') {
      next++
    } else if (opensFence(line)) {
      next++
      const code = take((inner) => (isFenceEnd(inner) ? undefined : inner))
      // Skips the closing fence. When the fence is never closed this steps past the end, which the
      // loop condition allows, and the code runs to the end of the note.
      next++
      blocks.push({ kind: 'code', text: code.join('\n') })
    } else if (level !== undefined) {
      next++
      // Cuts off the opening signs by their count: `## Sales by city ##` has level 2, and
      // headingText then drops the closing pair.
      blocks.push({ kind: 'heading', level, content: parseInline(headingText(line.slice(level))) })
    } else if (RULE.test(line)) {
      next++
      blocks.push({ kind: 'hr' })
    } else if (line.startsWith('>')) {
      const quoted = take((inner) =>
        inner.startsWith('>') ? inner.replace(/^>\s?/, '') : undefined,
      )
      blocks.push({ kind: 'quote', content: parseInline(quoted.join(' ')) })
    } else if (LIST_ITEM.test(line)) {
      const kind = listKind(line)
      // A change of kind or a rule ends the list. After `3. a` and `4. b`, the line `- c` starts a
      // second list, and `- - -` ends that one.
      const items = take((inner) =>
        listKind(inner) === kind && !RULE.test(inner) ? inner.replace(LIST_ITEM, '') : undefined,
      )
      blocks.push({ kind: kind!, items: items.map(parseInline) })
    } else {
      next++
      // The first line is consumed before asking startsBlock. A line such as "``` sql and more"
      // opens no fence, yet startsBlock says true for it, so `take` would refuse it and the loop
      // would stand still.
      const more = take((inner) =>
        inner.trim() === '' || startsBlock(inner) ? undefined : inner.trim(),
      )
      blocks.push({ kind: 'p', content: parseInline([line.trim(), ...more].join(' ')) })
    }
  }
  return blocks
}

function opensFence(line: string): boolean {
  // At most one word may follow the fence: "```sql" opens a block, "``` sql and more" does not,
  // because a space is not in the set.
  return line.startsWith(FENCE) && /^[\w+-]*$/.test(line.slice(FENCE.length).trim())
}

function isFenceEnd(line: string): boolean {
  return line.trimEnd() === FENCE
}

function listKind(line: string): 'ul' | 'ol' | undefined {
  const item = LIST_ITEM.exec(line)
  return item ? (item[1] === undefined ? 'ul' : 'ol') : undefined
}

function startsBlock(line: string): boolean {
  return (
    HEADING.test(line) ||
    line.startsWith(FENCE) ||
    line.startsWith('>') ||
    LIST_ITEM.test(line) ||
    RULE.test(line)
  )
}

/** The text of a heading, without the # signs that may close it. */
function headingText(text: string): string {
  const trimmed = text.trim()
  let end = trimmed.length
  // Walks back from the end, so the time is linear. A text of nothing but # signs ends at index
  // -1, which is undefined, and gives an empty heading.
  while (trimmed[end - 1] === '#') end--
  return trimmed.slice(0, end).trimEnd()
}

/**
 * With the g flag, exec starts at lastIndex. Nested calls of parseInline share this object, so
 * lastIndex has to be set before each search.
 */
const SPECIAL = /[\\`*_[]/g

/**
 * Collects unmarked text in `plain` and writes it out as one run just before a marked run is
 * added, which keeps the runs in order. The finder belongs to this one text, since its places are
 * indexes into it.
 */
export function parseInline(text: string): InlineRun[] {
  const runs: InlineRun[] = []
  const find = finderIn(text)
  let plain = ''
  let i = 0

  function add(run: InlineRun, end: number): void {
    if (plain) runs.push({ kind: 'text', text: plain })
    plain = ''
    runs.push(run)
    i = end
  }

  while (i < text.length) {
    SPECIAL.lastIndex = i
    const special = SPECIAL.exec(text)?.index ?? text.length
    plain += text.slice(i, special)
    i = special
    if (i === text.length) break
    const found = runAt(text, i, find)
    if (found) add(found.run, found.end)
    else if (text[i] === '\\' && i + 1 < text.length && '\\`*_[]()#>-'.includes(text[i + 1]!)) {
      // Drops the backslash and steps over the sign after it, which therefore cannot open
      // anything. A backslash before other characters, as in `\a`, stays as text.
      plain += text[i + 1]
      i += 2
    } else plain += text[i++]
  }
  if (plain) runs.push({ kind: 'text', text: plain })
  return runs
}

type Find = (mark: string, from: number) => number

function runAt(text: string, i: number, find: Find): { run: InlineRun; end: number } | undefined {
  const char = text[i]!
  const closing = (mark: string) => {
    const start = i + mark.length
    const end = find(mark, start)
    // Needs at least one character between the marks, so an empty pair of backticks stays text. A
    // failed search gives -1 and is refused by the same test.
    return end > start ? { inside: text.slice(start, end), end: end + mark.length } : undefined
  }
  if (char === '`') {
    const code = closing('`')
    return code && { run: { kind: 'code', text: code.inside }, end: code.end }
  }
  if (char === '[') return linkAt(text, i, find)
  if (char !== '*' && char !== '_') return undefined

  // Two marks are tried before one. In `**bold *both***` the first `**` after the opening closes
  // it, which leaves the last star as text.
  const strong = text[i + 1] === char ? closing(char + char) : undefined
  if (strong)
    return { run: { kind: 'strong', content: parseInline(strong.inside) }, end: strong.end }
  // Underscores within a name are no markers.
  if (text[i + 1] === ' ' || (char === '_' && /[A-Za-z0-9]/.test(text[i - 1] ?? '')))
    return undefined
  const stressed = closing(char)
  return (
    stressed && { run: { kind: 'em', content: parseInline(stressed.inside) }, end: stressed.end }
  )
}

function linkAt(text: string, i: number, find: Find): { run: InlineRun; end: number } | undefined {
  const middle = find('](', i + 1)
  const end = middle < 0 ? -1 : find(')', middle + 2)
  // Checked before the target is cut out and tested, so that each of many opening brackets costs a
  // bounded amount of work. The distance counts the two characters of `](` as well.
  if (end < 0 || end - middle > MAX_HREF_CHARS) return undefined
  const href = safeHref(text.slice(middle + 2, end))
  if (href === undefined) return undefined
  return {
    run: { kind: 'link', href, content: parseInline(text.slice(i + 1, middle)) },
    end: end + 1,
  }
}

const MAX_HREF_CHARS = 4_000

/** Only addresses of the web and of mail lead anywhere. */
export function safeHref(target: string): string | undefined {
  const href = target.trim()
  return /^(?:https?:\/\/|mailto:)[^\s<>"']+$/i.test(href) ? href : undefined
}

/** Returns a search for the next place of a marker, which searches no part of the text twice for the same one. */
function finderIn(text: string): Find {
  const places = new Map<string, number>()
  return (mark, from) => {
    const known = places.get(mark)
    // A mark that was not found from an earlier start is not there from a later one either, so -1
    // is final. A known place still ahead is the nearest one, provided that `from` never goes back
    // for a mark, as holds while parseInline moves forward.
    if (known !== undefined && (known < 0 || known >= from)) return known
    const place = text.indexOf(mark, from)
    places.set(mark, place)
    return place
  }
}
