// Turns a file that was chosen, pasted or dropped into an image that a message can carry.

import {
  AI_IMAGE_MIMES,
  AI_TARGET_IMAGE_DATA_URL,
  isAiImageDataUrl,
} from '../../../shared/ai/images'
import { formatRoughBytes } from '../../base/format-bytes'
import type { AttachedImage } from '../../store/session/attached-image'
import { dataUrlBytes, fitWithin, hasTransparency, pickFormat } from './image-rules'

const JPEG_QUALITY = 0.85
/**
 * At this limit the pixels alone take 480 MB.
 */
const MAX_PIXELS = 120_000_000 // decoded, they take four bytes each
/**
 * Base64 spends four characters on three bytes, so this turns the limit on the URL's length into
 * bytes. It serves only the error message.
 */
const MAX_SENT_BYTES = (AI_TARGET_IMAGE_DATA_URL * 3) / 4

/**
 * Goes into the id, so that two images finished in the same millisecond still differ.
 */
let madeImages = 0

export function isAcceptedImageType(type: string): boolean {
  return (AI_IMAGE_MIMES as readonly string[]).includes(type)
}

/** Fails with a sentence for the user. */
export async function prepareImage(file: File): Promise<AttachedImage> {
  // Comes first, so that the pixel limit is checked before a canvas is made or the full bitmap is
  // decoded.
  const dimensions = await measure(file)
  if (dimensions.width * dimensions.height > MAX_PIXELS) {
    throw new Error(`Too large to read (${dimensions.width} × ${dimensions.height} pixels).`)
  }
  const { width, height, isScaled } = fitWithin(dimensions.width, dimensions.height)
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d', { willReadFrequently: true })
  if (!context) throw new Error('The image could not be prepared.')
  // A size is passed only when the image shrinks. Then the decoder does the scaling, and drawImage
  // copies the result one to one.
  const bitmap = await decode(file, isScaled ? { width, height } : undefined)
  context.drawImage(bitmap, 0, 0, width, height)
  // Frees the decoded pixels at once. The canvas has its own copy by now.
  bitmap.close()

  // JPEG has no alpha channel, so the search is skipped for it. For other types it must run before
  // the white fill below, which would make each pixel opaque.
  const isTransparent =
    file.type !== 'image/jpeg' &&
    hasTransparency(context.getImageData(0, 0, width, height).data, { width, height })
  const format = pickFormat({ type: file.type, bytes: file.size, isScaled, isTransparent })
  if (format === 'image/jpeg') {
    // It knows no transparency, and what little there is would turn out black.
    context.globalCompositeOperation = 'destination-over'
    // With the mode set above, the white goes behind what is already drawn. In the default mode it
    // would cover the picture.
    context.fillStyle = 'white'
    context.fillRect(0, 0, width, height)
  }
  // An unscaled PNG that stays PNG is sent as the user's own bytes. A JPEG is encoded again even
  // at its original size, and a transparent WebP becomes a PNG. The quality below matters only for
  // JPEG.
  const isKept = format === file.type && format === 'image/png' && !isScaled
  const dataUrl = await readDataUrl(
    isKept ? file : await canvas.convertToBlob({ type: format, quality: JPEG_QUALITY }),
  )
  const size = dataUrlBytes(dataUrl)
  // Compares the length of the whole URL, header included, while the message gives decoded bytes.
  if (dataUrl.length > AI_TARGET_IMAGE_DATA_URL || !isAiImageDataUrl(dataUrl)) {
    const sizes = `${formatRoughBytes(size)}, limit ${formatRoughBytes(MAX_SENT_BYTES)}`
    throw new Error(`Too large to send even after shrinking (${sizes}).`)
  }
  // Width and height are those after shrinking, not the file's. Files other than GIFs get no
  // firstFrameOnly key, since spreading false adds nothing.
  return {
    id: `img-${Date.now().toString(36)}-${madeImages++}`,
    name: file.name || 'Pasted image',
    size,
    width,
    height,
    dataUrl,
    ...(file.type === 'image/gif' && { firstFrameOnly: true }),
  }
}

/** From the head of the file, so that a small file that unfolds into a huge image is refused unread. */
async function measure(file: File): Promise<{ width: number; height: number }> {
  const address = URL.createObjectURL(file)
  try {
    const image = new Image()
    await new Promise<void>((resolve, reject) => {
      image.onload = () => resolve()
      image.onerror = () => reject(unreadable())
      // Set after both handlers, so that neither result can be missed.
      image.src = address
    })
    return { width: image.naturalWidth, height: image.naturalHeight }
  } finally {
    // Runs on failure too. Until it is revoked, the address keeps the file's data alive.
    URL.revokeObjectURL(address)
  }
}

async function decode(
  file: File,
  size: { width: number; height: number } | undefined,
): Promise<ImageBitmap> {
  try {
    // The await is needed: without it a rejected decode would skip the catch below and reach the
    // user in the browser's words.
    return await createImageBitmap(file, {
      resizeWidth: size?.width,
      resizeHeight: size?.height,
      resizeQuality: 'high',
    })
  } catch (cause) {
    throw unreadable(cause)
  }
}

function unreadable(cause?: unknown): Error {
  return new Error('The image could not be read.', { cause })
}

/**
 * Wraps the reader's events in a promise. The result is a string because it is read as a data URL.
 */
function readDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error ?? unreadable())
    reader.readAsDataURL(blob)
  })
}
