import { useMemo } from 'react'
import { prettyJson } from '../../shared/json-text'
import { maskWithin } from '../../shared/masking/mask-within'
import { usePresentation } from '../store/presentation/presentation-config'

const BLOCK_LINES = 200
const LINE_PX = 18

/** An answer as text. One that is no JSON shows as it came. */
export function JsonBody({ value }: { value: unknown }) {
  const { active, style, rules } = usePresentation()
  const blocks = useMemo(() => {
    const shown = active ? maskWithin(value, { style, rules }) : value
    if (typeof shown !== 'string') return blocksOf(JSON.stringify(shown, null, 2) ?? '')
    return blocksOf(shown === value ? shown : (prettyJson(shown) ?? shown))
  }, [value, active, style, rules])
  return (
    <div className="min-h-0 flex-1 overflow-auto bg-background px-3 py-2 font-mono text-12/4.5 select-text">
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
