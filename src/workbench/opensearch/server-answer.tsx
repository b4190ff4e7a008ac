// Shows a text of any length. An answer may have a million lines, so they are only laid out as the user scrolls.

import { useMemo, useState, type UIEvent } from 'react'
import { layOutJson } from '../../shared/json-text'

const LINE_PX = 18
const BLOCK_LINES = 200
const BLOCK_CHARS = 50_000 // a longer line is broken
const FIRST_BLOCKS = 10
const MOST_NEW_BLOCKS = 250
const AHEAD_PX = 10_000

export interface ServerAnswerProps {
  text: readonly string[] // in pieces
  isJson: boolean // then each member gets a line
}

export function ServerAnswer({ text, isJson }: ServerAnswerProps) {
  const read = useMemo(() => reader(text, isJson), [text, isJson])
  const [wanted, setWanted] = useState({ read, count: FIRST_BLOCKS })
  const count = wanted.read === read ? wanted.count : FIRST_BLOCKS
  const blocks = read(count)

  function readOn({ currentTarget: box }: UIEvent) {
    const isNearEnd = box.scrollHeight - box.scrollTop - box.clientHeight < AHEAD_PX
    if (!isNearEnd || blocks.length < count) return
    setWanted({ read, count: count + Math.min(count, MOST_NEW_BLOCKS) })
  }

  return (
    <div
      onScroll={readOn}
      className="min-h-0 flex-1 overflow-auto bg-background px-4 py-2 font-mono text-12/4.5 select-text"
    >
      {blocks.map((block, index) => (
        <pre
          key={index}
          // The browser lays out only the blocks in sight.
          style={{ containIntrinsicHeight: linesOf(block) * LINE_PX }}
          className="w-max min-w-full [content-visibility:auto]"
        >
          {block}
        </pre>
      ))}
    </div>
  )
}

/** Returns the first blocks of the text, as many as are asked for. What was read once is kept. */
function reader(text: readonly string[], isJson: boolean): (count: number) => readonly string[] {
  const source = brokenBlocks(isJson ? layOutJson(text, BLOCK_LINES) : blocksOf(text.join('')))
  const blocks: string[] = []
  return (count) => {
    while (blocks.length < count) {
      const next = source.next()
      if (next.done) break
      blocks.push(next.value)
    }
    return blocks.slice(0, count)
  }
}

function* blocksOf(text: string): Generator<string> {
  let start = 0
  let lines = 1
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) {
    if (lines++ < BLOCK_LINES) continue
    yield text.slice(start, end)
    start = end + 1
    lines = 1
  }
  yield text.slice(start)
}

function* brokenBlocks(blocks: Iterable<string>): Generator<string, void> {
  for (const block of blocks) {
    for (let start = 0; start === 0 || start < block.length; start += BLOCK_CHARS) {
      yield block.slice(start, start + BLOCK_CHARS)
    }
  }
}

function linesOf(block: string): number {
  return block.split('\n').length
}
