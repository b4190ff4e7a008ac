// Reads and draws the geometries of a column, a little at a time: a result may hold a million of them, and
// the page goes on answering meanwhile.

import type { QueryResult } from '../../../shared/results/query-result'
import {
  MAP_HEIGHT,
  MAP_WIDTH,
  projection,
  tryParseGeoJson,
  widened,
  type BoundingBox,
  type MapGeometry,
} from './map-geometry'

const AT_ONCE_MS = 12

export interface MapFeatures {
  readonly geometries: readonly MapGeometry[]
  readonly box: BoundingBox | undefined
}

/** Reads the geometries of a column, and the box around them; undefined once it is stopped. */
export async function readFeatures(
  { rows }: QueryResult,
  column: number,
  stopped: AbortSignal,
): Promise<MapFeatures | undefined> {
  const geometries: MapGeometry[] = []
  let box: BoundingBox | undefined
  const isDone = await inSlices(rows, stopped, (row) => {
    const geometry = tryParseGeoJson(row[column])
    if (!geometry) return
    geometries.push(geometry)
    box = widened(box, geometry)
  })
  return isDone ? { geometries, box } : undefined
}

export async function drawMap(
  canvas: HTMLCanvasElement,
  { geometries, box }: MapFeatures,
  stopped: AbortSignal,
): Promise<void> {
  const pen = canvas.getContext('2d')
  if (!pen || !box) return
  const density = canvas.width / MAP_WIDTH
  pen.setTransform(density, 0, 0, density, 0, 0)
  pen.clearRect(0, 0, MAP_WIDTH, MAP_HEIGHT)
  pen.strokeStyle = pen.fillStyle = getComputedStyle(canvas).color
  const project = projection(box)
  await inSlices(geometries, stopped, ({ kind, shapes }) => {
    for (const rings of shapes) {
      pen.beginPath()
      for (const ring of rings) {
        ring.forEach((position, index) => {
          const [x, y] = project(position)
          if (kind === 'points') {
            pen.moveTo(x + 3, y)
            pen.arc(x, y, 3, 0, 2 * Math.PI)
          } else if (index === 0) pen.moveTo(x, y)
          else pen.lineTo(x, y)
        })
      }
      if (kind === 'areas') {
        pen.globalAlpha = 0.18
        pen.fill('evenodd') // an inner ring is a hole, whichever way round it goes
        pen.globalAlpha = 1
      }
      if (kind === 'points') pen.fill()
      pen.lineWidth = kind === 'lines' ? 1.5 : 1.2
      if (kind !== 'points') pen.stroke()
    }
  })
}

/** Calls `each` for every item, with pauses in which the page can respond. Resolves to false once it is stopped. */
async function inSlices<Item>(
  items: readonly Item[],
  stopped: AbortSignal,
  each: (item: Item) => void,
): Promise<boolean> {
  let began = performance.now()
  for (const item of items) {
    if (performance.now() - began > AT_ONCE_MS) {
      await new Promise((resolve) => setTimeout(resolve))
      began = performance.now()
    }
    if (stopped.aborted) return false
    each(item)
  }
  return true
}
