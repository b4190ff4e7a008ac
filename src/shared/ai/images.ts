// Which images may travel in a chat, how many and how large. Page and application process both hold to
// these numbers, so that the page never sends what would be refused.

export const AI_MAX_IMAGES_PER_MESSAGE = 6
export const AI_MAX_IMAGES_PER_REQUEST = 12
export const AI_MAX_IMAGE_DATA_URL = 4 * 1024 * 1024 // characters
export const AI_IMAGE_REMOVED_TEXT = '[image removed from history]'

// What the page aims at when it shrinks an attached image.
export const AI_IMAGE_MIMES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const
export const AI_MAX_IMAGE_EDGE = 1568 // pixels
export const AI_TARGET_IMAGE_DATA_URL = 3.5 * 1024 * 1024 // characters

const DATA_URL = /^data:image\/(?:png|jpeg|webp|gif);base64,[A-Za-z0-9+/]+={0,2}$/

// Only images that carry their own bytes: a remote address would make a provider fetch it.
export function isAiImageDataUrl(url: string): boolean {
  return url.length <= AI_MAX_IMAGE_DATA_URL && DATA_URL.test(url)
}
