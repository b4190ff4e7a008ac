// Which part of a diagram the window shows: a point of the diagram is drawn at its place × scale + x, y.

import { intersects, nodeRect, type ColumnMode, type Positions, type Rect } from './card-geometry'
import type { ErNode } from './er-graph'

export const MIN_SCALE = 0.05
export const MAX_SCALE = 2.5

export interface ViewTransform {
  readonly x: number
  readonly y: number
  readonly scale: number
}

export function clampScale(scale: number): number {
  return Math.min(MAX_SCALE, Math.max(MIN_SCALE, scale))
}

/** Returns the view that shows all of the diagram in the middle of the window, never enlarged. */
export function fitView(bounds: Rect, width: number, height: number, margin = 32): ViewTransform {
  if (bounds.w <= 0 || bounds.h <= 0 || width <= 0 || height <= 0) return { x: 0, y: 0, scale: 1 }
  const scale = clampScale(
    Math.min((width - 2 * margin) / bounds.w, (height - 2 * margin) / bounds.h, 1),
  )
  return {
    x: (width - bounds.w * scale) / 2 - bounds.x * scale,
    y: (height - bounds.h * scale) / 2 - bounds.y * scale,
    scale,
  }
}

/** What lies under the point of the window stays there. */
export function zoomAt(view: ViewTransform, sx: number, sy: number, factor: number): ViewTransform {
  const scale = clampScale(view.scale * factor)
  const k = scale / view.scale
  return { x: sx - (sx - view.x) * k, y: sy - (sy - view.y) * k, scale }
}

export function viewportWorld({ x, y, scale }: ViewTransform, width: number, height: number): Rect {
  return { x: -x / scale, y: -y / scale, w: width / scale, h: height / scale }
}

/** A little more than is visible, so that cards are there before they come into view. */
export function visibleNodeIds(
  nodes: readonly ErNode[],
  positions: Positions,
  mode: ColumnMode,
  visible: Rect,
  margin = 80,
): ReadonlySet<string> {
  const near = {
    x: visible.x - margin,
    y: visible.y - margin,
    w: visible.w + 2 * margin,
    h: visible.h + 2 * margin,
  }
  const isNear = (node: ErNode) => {
    const at = positions.get(node.id)
    return at !== undefined && intersects(nodeRect(node, at, mode), near)
  }
  return new Set(nodes.filter(isNear).map(({ id }) => id))
}
