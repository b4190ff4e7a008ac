/*
 * Checks the size, format and transparency rules on plain numbers and bytes, without a canvas or a
 * real image.
 */
import { expect, test } from 'vitest'
import { fitWithin, hasTransparency, pickFormat } from './image-rules'

// 3000 × 1568 / 4000 gives 1176. In the last row the short edge comes to 0.1568, which rounds to 0
// and is raised to 1.
test.each([
  [1568, 1568, 1568, 1568, false],
  [4000, 3000, 1568, 1176, true],
  [1, 10_000, 1, 1568, true],
])('%i × %i fits as %i × %i', (width, height, fittedWidth, fittedHeight, isScaled) => {
  expect(fitWithin(width, height)).toEqual({ width: fittedWidth, height: fittedHeight, isScaled })
})

test('photos become JPEG, and what is sharp or transparent stays PNG', () => {
  const png = { type: 'image/png', bytes: 200_000, isScaled: false, isTransparent: false }
  // Changes one property of a small, opaque PNG at a time, and cuts off "image/".
  const format = (change: Partial<typeof png>) => pickFormat({ ...png, ...change }).slice(6)
  expect(format({})).toBe('png')
  expect(format({ bytes: 300_000 })).toBe('jpeg')
  expect(format({ isScaled: true })).toBe('jpeg')
  expect(format({ type: 'image/webp' })).toBe('jpeg')
  expect(format({ type: 'image/webp', isTransparent: true })).toBe('png')
})

test('transparency is looked for in steps that grow with the image', () => {
  const size = { width: 640, height: 2 } // every fourth point
  const opaque = new Uint8Array(size.width * size.height * 4).fill(255)
  // Returns a changed copy, so `opaque` stays intact between checks. For x = 8 it sets byte 35,
  // the alpha of that pixel.
  const withAlpha = (x: number, alpha: number) => opaque.with(x * 4 + 3, alpha)
  expect(hasTransparency(withAlpha(8, 249), size)).toBe(true)
  expect(hasTransparency(withAlpha(8, 250), size)).toBe(false)
  expect(hasTransparency(withAlpha(9, 0), size)).toBe(false)
})
