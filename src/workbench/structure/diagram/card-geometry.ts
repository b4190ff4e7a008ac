// How large the cards of a diagram are, and where its edges meet them. All lengths are pixels at zoom 1.

import type { ErColumn, ErEdge, ErNode } from './er-graph'

export const CARD_WIDTH = 224
export const HEADER_HEIGHT = 28
export const ROW_HEIGHT = 20
const BOTTOM_PADDING = 6
const EDGE_GAP = 8 // less room than this between two cards, and the edge goes round them

export type ColumnMode = 'all' | 'keys' | 'none'

/** A place in the diagram. That of a card is its top left corner. */
export interface Point {
  readonly x: number
  readonly y: number
}
export type Positions = ReadonlyMap<string, Point> // by table id

export interface Rect extends Point {
  readonly w: number
  readonly h: number
}

export function columnsOnCard(node: ErNode, mode: ColumnMode): readonly ErColumn[] {
  switch (mode) {
    case 'all':
      return node.columns
    case 'keys':
      return node.columns.filter(({ pk, fk }) => pk || fk)
    case 'none':
      return []
  }
}

export function cardHeight(node: ErNode, mode: ColumnMode): number {
  if (mode === 'none') return HEADER_HEIGHT
  return HEADER_HEIGHT + columnsOnCard(node, mode).length * ROW_HEIGHT + BOTTOM_PADDING
}

export function nodeRect(node: ErNode, { x, y }: Point, mode: ColumnMode): Rect {
  return { x, y, w: CARD_WIDTH, h: cardHeight(node, mode) }
}

export function boundsOf(rects: readonly Rect[]): Rect {
  if (rects.length === 0) return { x: 0, y: 0, w: 0, h: 0 }
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { x, y, w, h } of rects) {
    left = Math.min(left, x)
    top = Math.min(top, y)
    right = Math.max(right, x + w)
    bottom = Math.max(bottom, y + h)
  }
  return { x: left, y: top, w: right - left, h: bottom - top }
}

/** Touching edges do not count. */
export function intersects(one: Rect, other: Rect): boolean {
  return (
    one.x < other.x + other.w &&
    other.x < one.x + one.w &&
    one.y < other.y + other.h &&
    other.y < one.y + one.h
  )
}

/** Where an edge meets a column; the middle of the title when the column is not shown. */
export function columnY(node: ErNode, column: string, { y }: Point, mode: ColumnMode): number {
  const index = columnsOnCard(node, mode).findIndex(({ name }) => name === column)
  if (index < 0) return y + HEADER_HEIGHT / 2
  return y + HEADER_HEIGHT + index * ROW_HEIGHT + ROW_HEIGHT / 2 + 2
}

export interface EdgeGeometry {
  readonly x1: number
  readonly y1: number
  readonly x2: number
  readonly y2: number
  readonly path: string
}

/** A curve that leaves and enters the cards level, on the sides that face each other. */
export function edgeGeometry(
  edge: ErEdge,
  from: { readonly node: ErNode; readonly at: Point },
  to: { readonly node: ErNode; readonly at: Point },
  mode: ColumnMode,
): EdgeGeometry {
  const y1 = columnY(from.node, edge.fromColumn, from.at, mode)
  const y2 = columnY(to.node, edge.toColumn, to.at, mode)
  const curve = (x1: number, x2: number, c1: number, c2: number) => ({
    x1,
    y1,
    x2,
    y2,
    path: `M ${x1} ${y1} C ${c1} ${y1}, ${c2} ${y2}, ${x2} ${y2}`,
  })
  const fromRight = from.at.x + CARD_WIDTH
  const toRight = to.at.x + CARD_WIDTH
  if (fromRight + EDGE_GAP <= to.at.x) {
    const bend = Math.max(40, (to.at.x - fromRight) / 2)
    return curve(fromRight, to.at.x, fromRight + bend, to.at.x - bend)
  }
  if (toRight + EDGE_GAP <= from.at.x) {
    const bend = Math.max(40, (from.at.x - toRight) / 2)
    return curve(from.at.x, toRight, from.at.x - bend, toRight + bend)
  }
  const bend = 56 + Math.abs(y2 - y1) / 4
  return curve(fromRight, toRight, fromRight + bend, toRight + bend)
}
