// By which small edits does one text become another, and where is a caret afterwards? When the text changes
// under the user, the caret must stay at its word: the next key may run the statement there.

export interface TextEdit {
  readonly start: number // places in the text before
  readonly end: number
  readonly text: string
}

/**
 * Returns the edits in their order. Words that both texts have in common stay, so a new layout changes
 * only blanks and capitals.
 */
export function textEdits(before: string, after: string): TextEdit[] {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before.charCodeAt(head) === after.charCodeAt(head)) head++
  let tail = 0
  while (
    tail < shorter - head &&
    before.charCodeAt(before.length - 1 - tail) === after.charCodeAt(after.length - 1 - tail)
  ) {
    tail++
  }
  const edits: TextEdit[] = []
  let start = head
  let from = head // in the text after
  const add = (end: number, until: number) => {
    const text = after.slice(from, until)
    if (before.slice(start, end) !== text) edits.push({ start, end, text })
  }
  const oldPart = before.slice(head, before.length - tail)
  const freshPart = after.slice(head, after.length - tail)
  const old = wordsOf(oldPart)
  const fresh = wordsOf(freshPart)
  const kept = keptWords(old, fresh)
  if (!kept) return editsByLine(oldPart, freshPart, head)
  for (const [oldIndex, freshIndex] of kept) {
    const word = old[oldIndex]!
    const same = fresh[freshIndex]!
    add(head + word.start, head + same.start)
    start = head + word.start
    from = head + same.start
    add(head + word.end, head + same.end)
    start = head + word.end
    from = head + same.end
  }
  add(before.length - tail, after.length - tail)
  return edits
}

/**
 * Compares line by line when the texts have too little in common, such as after a word was
 * replaced in thousands of lines.
 */
function editsByLine(before: string, after: string, offset: number): TextEdit[] {
  const old = before.split('\n')
  const fresh = after.split('\n')
  if (old.length !== fresh.length || old.length === 1) {
    return [{ start: offset, end: offset + before.length, text: after }]
  }
  const edits: TextEdit[] = []
  let lineStart = offset
  for (const [index, line] of old.entries()) {
    for (const { start, end, text } of textEdits(line, fresh[index]!)) {
      edits.push({ start: lineStart + start, end: lineStart + end, text })
    }
    lineStart += line.length + 1
  }
  return edits
}

/** Where a caret is after the edits. It moves with the word that it stands in, behind or before. */
export function placeAfterEdits(
  before: string,
  edits: readonly TextEdit[],
  offset: number,
): number {
  const isBeforeWord = WORD_OR_SIGN.test(before.charAt(offset))
  const isBehindWord = offset > 0 && WORD_OR_SIGN.test(before.charAt(offset - 1))
  if (isBeforeWord && !(isBehindWord && WORD.test(before.charAt(offset - 1)))) {
    return moved(edits, offset, true)
  }
  if (isBehindWord) return moved(edits, offset, false)
  let start = offset
  while (start > 0 && !WORD_OR_SIGN.test(before.charAt(start - 1))) start--
  let end = offset
  while (end < before.length && !WORD_OR_SIGN.test(before.charAt(end))) end++
  const areBlanksKept = !edits.some((edit) => edit.start <= end && edit.end >= start)
  if (areBlanksKept) return moved(edits, offset, true)
  const isIndent = !before.slice(offset, end).includes('\n') && end < before.length
  const isFirstOnLine = start === 0 || before.slice(start, offset).includes('\n')
  return isIndent && isFirstOnLine ? moved(edits, end, true) : moved(edits, start, false)
}

/** Where an offset is after the edits. `goesBehind` says on which side of a text it is that is inserted right there. */
function moved(edits: readonly TextEdit[], offset: number, goesBehind: boolean): number {
  let shift = 0
  for (const { start, end, text } of edits) {
    const isInsertionHere = start === offset && end === offset
    if (start > offset || (isInsertionHere && !goesBehind)) break
    if (end > offset) return start + shift + Math.min(offset - start, text.length)
    shift += text.length - (end - start)
  }
  return offset + shift
}

interface Word {
  readonly letters: string // in lower case
  readonly start: number
  readonly end: number
}

const WORD = /[\w$\u0080-\uffff]/
const WORD_OR_SIGN = /\S/

function wordsOf(text: string): Word[] {
  return Array.from(text.matchAll(/[\w$\u0080-\uffff]+|\S/g), ({ 0: letters, index: start }) => {
    return { letters: letters.toLowerCase(), start, end: start + letters.length }
  })
}

type Pair = readonly [oldIndex: number, freshIndex: number]

/** Undefined when the texts have too little in common. */
function keptWords(old: readonly Word[], fresh: readonly Word[]): Pair[] | undefined {
  const shorter = Math.min(old.length, fresh.length)
  const areSame = (a: number, b: number) => old[a]!.letters === fresh[b]!.letters
  let head = 0
  while (head < shorter && areSame(head, head)) head++
  let tail = 0
  while (tail < shorter - head && areSame(old.length - 1 - tail, fresh.length - 1 - tail)) tail++
  const inOrder = (count: number, a: number, b: number) =>
    Array.from({ length: count }, (_, index): Pair => [a + index, b + index])
  const between = keptBetween(head, old.length - tail, fresh.length - tail, areSame)
  return (
    between && [
      ...inOrder(head, 0, 0),
      ...between,
      ...inOrder(tail, old.length - tail, fresh.length - tail),
    ]
  )
}

/** A comparison takes up to the square of this many steps. */
const MOST_CHANGES = 500

/**
 * The words that stay when as few as possible are removed and added. With each further change, every way to
 * spread the changes over both texts is followed as far as their words are the same.
 */
function keptBetween(
  from: number,
  oldEnd: number,
  freshEnd: number,
  areSame: (oldIndex: number, freshIndex: number) => boolean,
): Pair[] | undefined {
  const most = Math.min(MOST_CHANGES, oldEnd - from + freshEnd - from)
  // How far the old text is read, by how many more words were removed than added.
  const reached = new Map<number, number>([[1, from]])
  const steps: Step[][] = []
  for (let changes = 0; changes <= most; changes++) {
    const made: Step[] = []
    for (let surplus = -changes; surplus <= changes; surplus += 2) {
      const afterAdding = reached.get(surplus + 1) ?? -1
      const afterRemoving = (reached.get(surplus - 1) ?? -2) + 1
      const start = Math.max(afterAdding, afterRemoving)
      let end = start
      while (end < oldEnd && end - surplus < freshEnd && areSame(end, end - surplus)) end++
      reached.set(surplus, end)
      made.push({ start, end, before: afterAdding >= afterRemoving ? surplus + 1 : surplus - 1 })
      if (end >= oldEnd && end - surplus >= freshEnd) {
        steps.push(made)
        return pairsOf(steps, surplus)
      }
    }
    steps.push(made)
  }
  return undefined
}

/** One change, and the words from `start` to `end` of the old text that stay after it. */
interface Step {
  readonly start: number
  readonly end: number
  readonly before: number // the surplus of the step before
}

function pairsOf(steps: readonly (readonly Step[])[], last: number): Pair[] {
  const pairs: Pair[] = []
  let surplus = last
  for (let changes = steps.length - 1; changes >= 0; changes--) {
    const { start, end, before } = steps[changes]![(surplus + changes) / 2]!
    for (let index = end - 1; index >= start; index--) pairs.push([index, index - surplus])
    surplus = before
  }
  return pairs.reverse()
}
