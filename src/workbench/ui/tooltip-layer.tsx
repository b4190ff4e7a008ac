import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Kbd } from './kbd'
import { QuietBoundary } from './panel-boundary'
import { splitShortcut } from './tooltip-text'
import { watchTooltips, type Tip } from './watch-tooltips'

const GAP_PX = 6
const EDGE_PX = 6
const MOST_CHARS = 1_000 // more would not fit into the window

/** Shows the tooltips of the whole page; mount it once. */
export function TooltipLayer() {
  const [tip, setTip] = useState<Tip | null>(null)
  useEffect(() => watchTooltips(setTip), [])
  return <QuietBoundary resetKey={tip}>{tip && <Bubble {...tip} />}</QuietBoundary>
}

function Bubble({ anchor, text }: Tip) {
  const bubble = useRef<HTMLDivElement>(null)
  const { label, keys } = splitShortcut(text.slice(0, MOST_CHARS))

  useLayoutEffect(() => {
    if (!bubble.current) return
    const { style } = bubble.current
    // Measured in the corner, where the window's edge does not squeeze it.
    style.left = style.top = '0'
    const { left, top } = placeBubble(
      anchor.getBoundingClientRect(),
      bubble.current.getBoundingClientRect(),
      { width: window.innerWidth, height: window.innerHeight },
    )
    style.left = `${left}px`
    style.top = `${top}px`
  }, [anchor, text])

  return (
    <div
      ref={bubble}
      role="tooltip"
      className="pointer-events-none fixed z-100 flex min-h-6.5 w-max max-w-80 items-center gap-2 rounded-sm bg-raised px-2.25 py-1 text-12 text-fg shadow-popover"
    >
      <span className="min-w-0 wrap-anywhere whitespace-pre-line">{label}</span>
      {keys && <Kbd className="-mr-1 font-mono">{keys}</Kbd>}
    </div>
  )
}

interface Size {
  width: number
  height: number
}

/** Below the anchor, or above it where the window ends, and never past an edge. */
function placeBubble(anchor: DOMRect, bubble: Size, page: Size) {
  const below = anchor.bottom + GAP_PX
  const above = anchor.top - GAP_PX - bubble.height
  const centred = anchor.left + anchor.width / 2 - bubble.width / 2
  return {
    top: Math.max(EDGE_PX, below + bubble.height > page.height - EDGE_PX ? above : below),
    left: Math.min(Math.max(EDGE_PX, centred), page.width - bubble.width - EDGE_PX),
  }
}
