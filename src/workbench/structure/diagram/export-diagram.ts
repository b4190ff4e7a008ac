// Saves a diagram as an image, in the colours in which it is shown.

import { downloadFile } from '../../base/download-file'
import type { ColumnMode, Positions } from './card-geometry'
import type { ErGraph } from './er-graph'
import { toSvg, type ExportColors } from './to-svg'

/**
 * Reads font and colours from the live canvas, builds one SVG from them, and downloads it as it is
 * or drawn onto a bitmap as a PNG. Both formats share that SVG, so they show the same diagram.
 * Errors are not handled here but reject the promise for the caller.
 */
const MAX_SIDE_PX = 16_000

export interface ShownDiagram {
  readonly graph: ErGraph
  readonly positions: Positions
  readonly mode: ColumnMode
  readonly scopeKey: string
  /**
   * Supplies the styles, not the picture: cards outside the window are exported too.
   */
  readonly canvas: Element
}

export async function exportDiagram(
  format: 'svg' | 'png',
  { graph, positions, mode, scopeKey, canvas }: ShownDiagram,
): Promise<void> {
  const { fontFamily } = getComputedStyle(canvas)
  const svg = toSvg(graph, positions, mode, readColors(canvas), fontFamily)
  const file = new Blob([svg], { type: 'image/svg+xml' })
  const name = exportFileName(scopeKey)
  if (format === 'svg') {
    downloadFile(file, `${name}.svg`)
    return
  }
  downloadFile(await rasterised(file), `${name}.png`)
}

function exportFileName(scopeKey: string): string {
  // A run of other characters becomes one underscore, so `my schema/2` gives
  // `diagram-my_schema_2`.
  return `diagram-${scopeKey.replace(/[^A-Za-z0-9_.-]+/g, '_').slice(0, 60)}`
}

/** Turns the image into a PNG of twice its size, unless that is more than a bitmap can hold. */
async function rasterised(svg: Blob): Promise<Blob> {
  const url = URL.createObjectURL(svg)
  try {
    const image = new Image()
    image.src = url
    // The size read below is known, and the image can be drawn, only after decoding.
    await image.decode()
    // An image of 10000 by 4000 gets the scale 1.6, not 2, and becomes 16000 by 6400.
    const scale = Math.min(2, MAX_SIDE_PX / Math.max(image.width, image.height, 1))
    const bitmap = document.createElement('canvas')
    bitmap.width = Math.max(1, Math.floor(image.width * scale))
    bitmap.height = Math.max(1, Math.floor(image.height * scale))
    bitmap.getContext('2d')?.drawImage(image, 0, 0, bitmap.width, bitmap.height)
    const png = await new Promise<Blob | null>((resolve) => bitmap.toBlob(resolve, 'image/png'))
    if (!png) throw new Error('The bitmap is too large for this computer.')
    return png
  } catch (cause) {
    // Also wraps the error thrown just above, which stays available as the cause.
    throw new Error('Could not render the diagram.', { cause })
  } finally {
    URL.revokeObjectURL(url)
  }
}

/** Other programs know neither our tokens nor, some of them, transparent colours. */
function readColors(place: Element): ExportColors {
  const probe = document.createElement('span')
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true })
  const computed = (token: string) => {
    // A canvas can't resolve `var()`, so an element's computed style has to do it.
    probe.style.color = `var(${token})`
    return getComputedStyle(probe).color
  }
  const opaque = (token: string) => {
    if (!context) return computed(token)
    // The background is painted first and the token over it, so the pixel holds the blend:
    // half-transparent black on white reads back as a mid grey.
    for (const color of [computed('--background'), computed(token)]) {
      context.fillStyle = color
      context.fillRect(0, 0, 1, 1)
    }
    const [red, green, blue] = context.getImageData(0, 0, 1, 1).data
    return `rgb(${red}, ${green}, ${blue})`
  }
  // Has to be attached before any colour is read, as it inherits the tokens from this place.
  place.append(probe)
  try {
    return {
      background: opaque('--background'),
      card: opaque('--background'),
      header: opaque('--control'),
      outline: opaque('--line-strong'),
      text: opaque('--foreground'),
      muted: opaque('--text-3'),
      accent: opaque('--accent'),
      edge: opaque('--text-3'),
    }
  } finally {
    probe.remove()
  }
}
