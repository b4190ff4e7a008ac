// A diagram as an image file: every card and edge in one SVG document.

import {
  boundsOf,
  edgeGeometry,
  HEADER_HEIGHT,
  nodeRect,
  ROW_HEIGHT,
  columnsOnCard,
  type ColumnMode,
  type Positions,
} from './card-geometry'
import type { ErColumn, ErGraph } from './er-graph'

/**
 * Builds the document as one string, in the diagram's own coordinates. Nodes with a position
 * become cards, and the bounds of their rectangles plus a margin set the size of the image. Edges
 * are looked up in the same map of cards, and are written before the cards so that these cover
 * them. Names, types and colours are escaped on their way into the markup.
 */
export interface ExportColors {
  readonly background: string
  readonly card: string
  readonly header: string
  readonly outline: string
  readonly text: string
  readonly muted: string
  readonly accent: string
  readonly edge: string
}

const MARGIN = 24

export function toSvg(
  { nodes, edges }: ErGraph,
  positions: Positions,
  mode: ColumnMode,
  colors: ExportColors,
  fontFamily = 'sans-serif',
): string {
  const cards = new Map(
    nodes.flatMap((node) => {
      const at = positions.get(node.id)
      return at ? [[node.id, { node, at, rect: nodeRect(node, at, mode) }] as const] : []
    }),
  )
  const bounds = boundsOf([...cards.values()].map(({ rect }) => rect))
  // The view box starts here, so nothing has to be shifted to zero: bounds from -100 with a width
  // of 500 give an x of -124 and a width of 548.
  const x = bounds.x - MARGIN
  const y = bounds.y - MARGIN
  const width = Math.max(1, Math.ceil(bounds.w + 2 * MARGIN))
  const height = Math.max(1, Math.ceil(bounds.h + 2 * MARGIN))
  const lines = edges.map((edge) => {
    const from = cards.get(edge.from)
    const to = cards.get(edge.to)
    // An edge needs both of its cards; the empty string vanishes when the parts are joined.
    if (!from || !to) return ''
    const { path } = edgeGeometry(edge, from, to, mode)
    return `<path d="${path}" fill="none" stroke="${esc(colors.edge)}" stroke-width="1.2"/>`
  })
  const drawn = [...cards.values()].map(({ node, rect }) => {
    const { x, y, w, h } = rect
    const band = y + HEADER_HEIGHT
    // The header is a path because only its upper corners are round, with the same radius of 6 as
    // the card.
    return [
      `<rect x="${x}" y="${y}" width="${w}" height="${h}" rx="6" fill="${esc(colors.card)}" stroke="${esc(colors.outline)}"/>`,
      `<path d="M ${x} ${band} V ${y + 6} a 6 6 0 0 1 6 -6 H ${x + w - 6} a 6 6 0 0 1 6 6 V ${band} Z" fill="${esc(colors.header)}"/>`,
      text(x + 10, y + 18, colors.text, cut(node.name, 28), 'font-weight="600"'),
      ...columnsOnCard(node, mode).map((column, index) =>
        row(column, x, x + w, band + ROW_HEIGHT * index + 15),
      ),
    ].join('')
  })

  // Has to remain a function declaration: the map above calls it before this line is reached, and
  // a `const` would throw there.
  function row({ pk, fk, name, type }: ErColumn, left: number, right: number, baseline: number) {
    // A column that is both shows `PK`. With neither, the marker is undefined, which `join` turns
    // into nothing.
    const marker = pk ? 'PK' : fk ? 'FK' : undefined
    return [
      marker && text(left + 10, baseline, colors.accent, marker, 'font-size="9" font-weight="600"'),
      text(left + 30, baseline, colors.text, cut(name, 18)),
      text(right - 8, baseline, colors.muted, cut(type, 16), 'text-anchor="end" font-size="10"'),
    ].join('')
  }

  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="${x} ${y} ${width} ${height}" font-family="${esc(fontFamily)}" font-size="12">`,
    `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${esc(colors.background)}"/>`,
    ...lines,
    ...drawn,
    '</svg>',
  ].join('')
}

/**
 * `look` goes in unescaped, so pass only fixed attributes there and never a name from the schema.
 */
function text(x: number, y: number, color: string, words: string, look = ''): string {
  return `<text x="${x}" y="${y}" fill="${esc(color)}"${look && ` ${look}`}>${esc(words)}</text>`
}

/**
 * The ellipsis counts towards the length: at 18, a name of 20 characters keeps 17 and gets the
 * ellipsis.
 */
function cut(words: string, length: number): string {
  return words.length > length ? `${words.slice(0, length - 1)}…` : words
}

/**
 * The ampersand has to come first, or it would escape those that the other replacements write.
 * Double quotes matter because they delimit the attributes.
 */
function esc(words: string): string {
  return words
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;')
}
