/*
 * Turns the foreign keys of the graph into curves in one SVG layer. The curves of the whole graph
 * are worked out in a memo that depends on graph, positions and mode. Each render then picks from
 * them by what is in sight and styles them by what is hovered, so panning or hovering computes no
 * curve anew.
 */
import { useMemo } from 'react'
import {
  CARD_WIDTH,
  edgeGeometry,
  type ColumnMode,
  type Point,
  type Positions,
  type Rect,
} from './card-geometry'
import type { ErGraph } from './er-graph'

interface DiagramEdgesProps {
  graph: ErGraph
  positions: Positions
  mode: ColumnMode
  visible: ReadonlySet<string> // the cards that are drawn
  world: Rect // the part of the diagram that the window shows
  hovered: string | null
}

export function DiagramEdges(props: DiagramEdgesProps) {
  const { graph, positions, mode, visible, world, hovered } = props
  const drawn = useMemo(() => {
    const nodes = new Map(graph.nodes.map((node) => [node.id, node]))
    return graph.edges.flatMap((edge) => {
      const [from, to] = [nodes.get(edge.from), nodes.get(edge.to)]
      const [fromAt, toAt] = [positions.get(edge.from), positions.get(edge.to)]
      // A curve needs both cards and both places, so an edge that lacks one of the four is
      // dropped.
      if (!from || !to || !fromAt || !toAt) return []
      const ends = [
        { node: from, at: fromAt },
        { node: to, at: toAt },
      ] as const
      return [{ edge, fromAt, toAt, path: edgeGeometry(edge, ...ends, mode).path }]
    })
  }, [graph, positions, mode])

  return (
    <svg
      role="img"
      aria-label="Relationships between tables"
      className="absolute top-0 left-0 size-px overflow-visible"
      fill="none"
      strokeLinecap="round"
    >
      {drawn.map(({ edge, fromAt, toAt, path }) => {
        const isNear = visible.has(edge.from) || visible.has(edge.to)
        // One drawn card is enough to keep an edge. Only when both are out of sight does the
        // rougher test against the window decide.
        if (!isNear && !crosses(fromAt, toAt, world)) return null
        const isLit = hovered !== null && (edge.from === hovered || edge.to === hovered)
        return (
          <path
            key={edge.id}
            d={path}
            vectorEffect="non-scaling-stroke"
            className={isLit ? 'stroke-accent' : 'stroke-fg-3'}
            strokeWidth={isLit ? 2 : 1.2}
            opacity={hovered === null || isLit ? 0.85 : 0.25}
          />
        )
      })}
    </svg>
  )
}

/** Whether a line between two cards that are out of sight may pass through the window. */
function crosses(one: Point, other: Point, { x, y, w, h }: Rect): boolean {
  // Compares boxes, not the curve, so it may say yes too often: cards at 0,0 and 1000,1000 pass
  // for a window of 100 by 100 at 800,0, which the curve misses.
  return (
    Math.min(one.x, other.x) <= x + w &&
    Math.max(one.x, other.x) + CARD_WIDTH >= x &&
    Math.min(one.y, other.y) <= y + h &&
    Math.max(one.y, other.y) >= y
  )
}
