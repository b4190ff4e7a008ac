import { useMemo } from 'react'
import { useDocumentMasking } from './documents/document-masking'

const BLOCK_LINES = 200
const LINE_PX = 18

/** An answer as text. One that is no JSON shows as it came. */
export function JsonBody({ value }: { value: unknown }) {
  const masking = useDocumentMasking()
  const blocks = useMemo(() => {
    if (typeof value === 'string') return blocksOf(masking.text(value))
    return blocksOf(JSON.stringify(masking.whole(value), null, 2) ?? '')
  }, [value, masking])
  return (
    <div className="min-h-0 flex-1 overflow-auto bg-background px-4 py-2 font-mono text-12/4.5 select-text">
      {blocks.map(({ text, lines }, index) => (
        <pre
          key={index}
          // The browser lays out only the blocks in sight: a page of hits has a hundred thousand lines.
          style={{ containIntrinsicHeight: lines * LINE_PX }}
          className="w-max min-w-full [content-visibility:auto]"
        >
          {text}
        </pre>
      ))}
    </div>
  )
}

function blocksOf(text: string): { text: string; lines: number }[] {
  const blocks = []
  let start = 0
  let lines = 1
  for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', end + 1)) {
    if (lines++ < BLOCK_LINES) continue
    blocks.push({ text: text.slice(start, end), lines: BLOCK_LINES })
    start = end + 1
    lines = 1
  }
  return [...blocks, { text: text.slice(start), lines }]
}
