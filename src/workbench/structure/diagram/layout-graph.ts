// Where do the cards stand until someone moves them? Tables that refer to each other form a group, in which
// each stands to the right of all it refers to. The groups are packed in rows, and tables without references
// in a grid below.

import {
  cardHeight,
  CARD_WIDTH,
  type ColumnMode,
  type Point,
  type Positions,
} from './card-geometry'
import type { ErGraph } from './er-graph'

export const GAP_X = 96
export const GAP_Y = 32
export const PAD = 24
const TARGET_WIDTH = 2400
const LAYER_STEP = CARD_WIDTH + GAP_X
const CROSSING_PASSES = 4

type Links = ReadonlyMap<string, ReadonlySet<string>>
type Heights = ReadonlyMap<string, number>

export interface GroupBox {
  readonly members: readonly string[]
  readonly positions: Positions // relative to the box
  readonly width: number
  readonly height: number
}

export function layoutGraph(
  { nodes, edges }: ErGraph,
  mode: ColumnMode,
  targetWidth = TARGET_WIDTH,
): Positions {
  const heights = new Map(nodes.map((node) => [node.id, cardHeight(node, mode)]))
  const ids = [...heights.keys()].sort(byLocale)
  const out = new Map(ids.map((id) => [id, new Set<string>()]))
  const neighbours = new Map(ids.map((id) => [id, new Set<string>()]))
  for (const { from, to } of edges) {
    if (from === to) continue
    out.get(from)?.add(to)
    neighbours.get(from)?.add(to)
    neighbours.get(to)?.add(from)
  }

  const groups = connectedGroups(ids, neighbours)
  const boxes = groups
    .filter((members) => members.length > 1)
    .map((members) => layoutComponent(members, out, heights))
    .sort((one, other) => other.members.length - one.members.length)
  const positions = new Map<string, Point>()
  let [x, y, rowHeight] = [PAD, PAD, 0]
  const startRow = () => {
    y += rowHeight + 2 * GAP_Y
    x = PAD
    rowHeight = 0
  }
  for (const box of boxes) {
    if (x > PAD && x + box.width > targetWidth) startRow()
    for (const [id, at] of box.positions) positions.set(id, { x: x + at.x, y: y + at.y })
    x += box.width + GAP_X
    rowHeight = Math.max(rowHeight, box.height)
  }

  if (boxes.length > 0) startRow()
  const step = CARD_WIDTH + GAP_X / 2
  const perRow = Math.max(1, Math.floor((targetWidth - PAD) / step))
  const loose = groups.filter((members) => members.length === 1).flat()
  for (let start = 0; start < loose.length; start += perRow) {
    const row = loose.slice(start, start + perRow)
    row.forEach((id, column) => positions.set(id, { x: PAD + column * step, y }))
    y += Math.max(...row.map((id) => heights.get(id) ?? 0)) + GAP_Y
  }
  return positions
}

/** Returns the groups of connected tables, each in the order of a search that begins at its first member. */
function connectedGroups(ids: readonly string[], neighbours: Links): string[][] {
  const seen = new Set<string>()
  return ids.flatMap((first) => {
    if (seen.has(first)) return []
    seen.add(first)
    const members = [first]
    for (const id of members) {
      for (const next of sorted(neighbours.get(id))) {
        if (seen.has(next)) continue
        seen.add(next)
        members.push(next) // and is visited in its turn
      }
    }
    return [members]
  })
}

export function layoutComponent(
  members: readonly string[],
  out: Links,
  heights: Heights,
): GroupBox {
  const layers = layersOf(members, out)
  reduceCrossings(layers, out)

  const heightOf = (id: string) => heights.get(id) ?? 0
  const layerHeights = layers.map(
    (layer) => layer.reduce((sum, id) => sum + heightOf(id) + GAP_Y, 0) - GAP_Y,
  )
  const height = Math.max(...layerHeights)
  const positions = new Map<string, Point>()
  layers.forEach((layer, depth) => {
    let y = (height - (layerHeights[depth] ?? 0)) / 2
    for (const id of layer) {
      positions.set(id, { x: depth * LAYER_STEP, y })
      y += heightOf(id) + GAP_Y
    }
  })
  return { members, positions, width: layers.length * LAYER_STEP - GAP_X, height }
}

/** A table stands one layer after the last of those it refers to. Edges that would close a circle don't count. */
function layersOf(members: readonly string[], out: Links): string[][] {
  const inGroup = new Set(members)
  const depths = new Map<string, number>()
  const onPath = new Set<string>()
  function depthOf(id: string): number {
    const known = depths.get(id)
    if (known !== undefined) return known
    onPath.add(id)
    let depth = 0
    for (const next of sorted(out.get(id))) {
      if (inGroup.has(next) && !onPath.has(next)) depth = Math.max(depth, 1 + depthOf(next))
    }
    onPath.delete(id)
    depths.set(id, depth)
    return depth
  }
  for (const id of members) depthOf(id)
  const layers: string[][] = []
  for (const id of members.toSorted(byCharacter)) (layers[depthOf(id)] ??= []).push(id)
  return layers
}

/** Moves each table to the middle of those it is linked with in the layer beside it, forth and back. */
function reduceCrossings(layers: string[][], out: Links): void {
  const links = new Map(layers.flat().map((id): [string, string[]] => [id, []]))
  for (const [from, list] of links) {
    for (const to of out.get(from) ?? []) {
      if (to === from || !links.has(to)) continue
      list.push(to)
      links.get(to)?.push(from)
    }
  }

  function reorder(depth: number, beside: number): void {
    const places = new Map(layers[beside]?.map((id, index) => [id, index]))
    const centres = new Map(
      layers[depth]?.map((id, index) => {
        const linked = (links.get(id) ?? []).flatMap((other) => places.get(other) ?? [])
        const sum = linked.reduce((total, place) => total + place, 0)
        return [id, linked.length > 0 ? sum / linked.length : index]
      }),
    )
    const centreOf = (id: string) => centres.get(id) ?? 0
    layers[depth]?.sort((one, other) => centreOf(one) - centreOf(other) || byLocale(one, other))
  }

  for (let pass = 0; pass < CROSSING_PASSES; pass++) {
    for (let depth = 1; depth < layers.length; depth++) reorder(depth, depth - 1)
    for (let depth = layers.length - 2; depth >= 0; depth--) reorder(depth, depth + 1)
  }
}

const byLocale = new Intl.Collator().compare

function byCharacter(one: string, other: string): number {
  return one < other ? -1 : one > other ? 1 : 0
}

function sorted(ids: ReadonlySet<string> | undefined): string[] {
  return [...(ids ?? [])].sort(byCharacter)
}
