// The pointer on a diagram: a press on a card's title opens its table or moves the card, anything else
// moves the diagram.

import { useRef, useState, type PointerEvent } from 'react'
import type { Point, Positions } from './card-geometry'
import type { DiagramView } from './use-diagram-view'

const CLICK_TRAVEL_PX = 4
const PAN_TRAVEL_PX = 2

interface Gesture {
  readonly pressedAt: Point
  readonly card: string | undefined // absent for a pan
  readonly start: Point // of the card, or of the view
  readonly positions: Positions // when it began
  travel: number
  moved?: Positions
}

interface PointerActions {
  onOpen: (id: string) => void
  onMove: (positions: Positions) => void
  onMoved: (positions: Positions) => void // once, at the end
}

export function useDiagramPointer(
  { view, pan }: DiagramView,
  positions: Positions,
  { onOpen, onMove, onMoved }: PointerActions,
) {
  const gesture = useRef<Gesture | null>(null)
  const [hovered, setHovered] = useState<string | null>(null)

  /** A card stays where it was moved to, also when the system takes the pointer away. */
  function end({ type }: PointerEvent<HTMLElement>) {
    const ended = gesture.current
    gesture.current = null
    if (!ended?.card) return
    if (ended.moved) onMoved(ended.moved)
    else if (type === 'pointerup') onOpen(ended.card)
  }

  return {
    hovered,
    handlers: {
      onPointerDown(event: PointerEvent<HTMLElement>) {
        if ((event.button !== 0 && event.button !== 1) || gesture.current) return
        if (event.button === 1) event.preventDefault() // or the browser begins to scroll by itself
        // The canvas takes the pointer, since a card that leaves the window is no longer drawn.
        event.currentTarget.setPointerCapture(event.pointerId)
        const isTitle = event.button === 0 && closest(event.target, '[data-card-title]')
        const card = isTitle ? cardAt(event.target) : undefined
        const start = (card !== undefined && positions.get(card)) || view
        const pressedAt = { x: event.clientX, y: event.clientY }
        gesture.current = { pressedAt, card, start, positions, travel: 0 }
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        const { current } = gesture
        if (!current) return
        const { card, start, pressedAt } = current
        const dx = event.clientX - pressedAt.x
        const dy = event.clientY - pressedAt.y
        current.travel = Math.max(current.travel, Math.abs(dx) + Math.abs(dy))
        if (card === undefined) {
          pan(start.x + dx, start.y + dy, current.travel > PAN_TRAVEL_PX)
          return
        }
        if (current.travel < CLICK_TRAVEL_PX) return
        const at = { x: start.x + dx / view.scale, y: start.y + dy / view.scale }
        current.moved = new Map(current.positions).set(card, at)
        onMove(current.moved)
      },
      onPointerUp: end,
      onPointerCancel: end,
      onPointerOver({ target }: PointerEvent<HTMLElement>) {
        if (!gesture.current) setHovered(cardAt(target) ?? null)
      },
      onPointerLeave() {
        if (!gesture.current) setHovered(null)
      },
    },
  }
}

function cardAt(target: EventTarget): string | undefined {
  return closest(target, '[data-card]')?.dataset.card
}

function closest(target: EventTarget, selector: string): HTMLElement | null {
  return (target as Element).closest<HTMLElement>(selector)
}
