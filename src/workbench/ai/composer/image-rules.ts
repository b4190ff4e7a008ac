// How an attached image is shrunk and stored, so that the model still reads it and the request stays small.

import { AI_MAX_IMAGE_EDGE } from '../../../shared/ai/images'
import { formatRoughBytes } from '../../base/format-bytes'
import type { AttachedImage } from '../../store/session/attached-image'

const SMALL_PNG_BYTES = 256 * 1024
const SAMPLES_ACROSS = 160
const OPAQUE_FROM = 250 // of 255

export interface FittedSize {
  readonly width: number
  readonly height: number
  readonly isScaled: boolean
}

export function fitWithin(
  width: number,
  height: number,
  maxEdge: number = AI_MAX_IMAGE_EDGE,
): FittedSize {
  const longer = Math.max(width, height)
  if (longer <= maxEdge) return { width, height, isScaled: false }
  const fit = (edge: number) => Math.max(1, Math.round((edge * maxEdge) / longer))
  return { width: fit(width), height: fit(height), isScaled: true }
}

/** Whether the image is transparent at one of a grid of points. `rgba` has four numbers for each pixel. */
export function hasTransparency(
  rgba: ArrayLike<number>,
  { width, height }: { width: number; height: number },
): boolean {
  const step = Math.max(1, Math.floor(Math.max(width, height) / SAMPLES_ACROSS))
  for (let y = 0; y < height; y += step) {
    for (let x = 0; x < width; x += step) {
      if (rgba[(y * width + x) * 4 + 3]! < OPAQUE_FROM) return true
    }
  }
  return false
}

/** Returns PNG for small screenshots, which stay sharp, and for transparent images. All others become JPEG. */
export function pickFormat(image: {
  readonly type: string
  readonly bytes: number
  readonly isScaled: boolean
  readonly isTransparent: boolean
}): 'image/png' | 'image/jpeg' {
  const { type, bytes, isScaled, isTransparent } = image
  const isSmallPng = type === 'image/png' && !isScaled && bytes <= SMALL_PNG_BYTES
  return isTransparent || isSmallPng ? 'image/png' : 'image/jpeg'
}

/** Returns how many bytes the URL holds once decoded. */
export function dataUrlBytes(url: string): number {
  const base64 = url.slice(url.indexOf(',') + 1)
  const padding = base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0
  return Math.floor((base64.length * 3) / 4) - padding
}

/** "chart.png · 1568 × 980 · 412 KB" */
export function imageLabel({ name, width, height, size, firstFrameOnly }: AttachedImage): string {
  const parts = [name, `${width} × ${height}`, formatRoughBytes(size)]
  return [...parts, ...(firstFrameOnly ? ['GIF: first frame only'] : [])].join(' · ')
}
