// Which words of a statement would a proposal change? Line beside line, as one compares two versions of a text.

export type DiffRow =
  | { readonly kind: 'same'; readonly text: string }
  | {
      readonly kind: 'changed'
      readonly left?: readonly Segment[] // absent where the proposal adds a line
      readonly right?: readonly Segment[] // absent where it drops one
    }
  | { readonly kind: 'folded'; readonly count: number } // lines far from any change

export interface Segment {
  readonly text: string
  readonly changed: boolean
}

interface Edit {
  readonly does: 'keep' | 'remove' | 'add'
  readonly text: string
}

const LINES_AROUND = 3

/**
 * The most steps of a comparison, which takes the product of both lengths. Above that, the whole
 * differing part counts as changed.
 */
const MOST_COMPARED = 250_000

export function diffStatements(before: string, after: string): DiffRow[] {
  const rows: DiffRow[] = []
  let removed: string[] = []
  let added: string[] = []

  function pairUp(): void {
    const count = Math.max(removed.length, added.length)
    for (let index = 0; index < count; index++) rows.push(pairOf(removed[index], added[index]))
    removed = []
    added = []
  }

  for (const { does, text } of editScript(before.split(LINE_END), after.split(LINE_END))) {
    if (does === 'remove') removed.push(text)
    else if (does === 'add') added.push(text)
    else {
      pairUp()
      rows.push({ kind: 'same', text })
    }
  }
  pairUp()
  return folded(rows)
}

const LINE_END = /\r?\n/

function folded(rows: readonly DiffRow[]): DiffRow[] {
  const isNear = rows.map(() => false)
  for (const [index, { kind }] of rows.entries()) {
    if (kind === 'changed')
      isNear.fill(true, Math.max(0, index - LINES_AROUND), index + LINES_AROUND + 1)
  }
  const shown: DiffRow[] = []
  for (const [index, row] of rows.entries()) {
    const last = shown.at(-1)
    if (isNear[index]) shown.push(row)
    else if (last?.kind === 'folded') shown.splice(-1, 1, { kind: 'folded', count: last.count + 1 })
    else shown.push({ kind: 'folded', count: 1 })
  }
  return shown
}

function pairOf(before: string | undefined, after: string | undefined): DiffRow {
  if (before !== undefined && after !== undefined) {
    const edits = editScript(wordsOf(before), wordsOf(after))
    return { kind: 'changed', left: side(edits, 'remove'), right: side(edits, 'add') }
  }
  const whole = (text: string) => [{ text, changed: true }]
  return {
    kind: 'changed',
    ...(before !== undefined && { left: whole(before) }),
    ...(after !== undefined && { right: whole(after) }),
  }
}

function wordsOf(line: string): string[] {
  return line.match(/\s+|[\w$]+|[^]/g) ?? []
}

/** The words of one side of a line. Neighbours are joined when both are changed, or both are not. */
function side(edits: readonly Edit[], own: 'remove' | 'add'): Segment[] {
  const segments: { text: string; changed: boolean }[] = []
  for (const { does, text } of edits) {
    if (does !== 'keep' && does !== own) continue
    const last = segments.at(-1)
    const changed = does === own
    if (last && last.changed === changed) last.text += text
    else segments.push({ text, changed })
  }
  return segments
}

/** The fewest removals and additions that lead from one list to the other. */
function editScript(before: readonly string[], after: readonly string[]): Edit[] {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  const all = (does: Edit['does'], texts: readonly string[]) =>
    texts.map((text): Edit => ({ does, text }))
  const gone = before.slice(head, before.length - tail)
  const come = after.slice(head, after.length - tail)
  return [
    ...all('keep', before.slice(0, head)),
    ...(gone.length * come.length > MOST_COMPARED
      ? [...all('remove', gone), ...all('add', come)]
      : longestKept(gone, come)),
    ...all('keep', before.slice(before.length - tail)),
  ]
}

function longestKept(before: readonly string[], after: readonly string[]): Edit[] {
  // kept[i * width + j]: how many texts can stay from before[i] and after[j] on.
  const width = after.length + 1
  const kept = new Uint32Array((before.length + 1) * width)
  for (let i = before.length - 1; i >= 0; i--) {
    for (let j = after.length - 1; j >= 0; j--) {
      const here = i * width + j
      kept[here] =
        before[i] === after[j]
          ? kept[here + width + 1]! + 1
          : Math.max(kept[here + width]!, kept[here + 1]!)
    }
  }
  const edits: Edit[] = []
  let i = 0
  let j = 0
  while (i < before.length || j < after.length) {
    const here = i * width + j
    const isRemoved =
      i < before.length && (j === after.length || kept[here + width]! >= kept[here + 1]!)
    if (i < before.length && j < after.length && before[i] === after[j]) {
      edits.push({ does: 'keep', text: before[i]! })
      i++
      j++
    } else if (isRemoved) edits.push({ does: 'remove', text: before[i++]! })
    else edits.push({ does: 'add', text: after[j++]! })
  }
  return edits
}
