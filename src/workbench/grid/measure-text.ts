// How wide is a text in one of the grid's fonts? Measured beside the page, which is not laid out for it.

import type { MeasureText } from './auto-fit-width'

const context = () => (canvas ??= new OffscreenCanvas(1, 1).getContext('2d')!)
let canvas: OffscreenCanvasRenderingContext2D | undefined

/** `font` as in CSS; the families may be given as the name of a design token. */
export function measureIn(font: string): MeasureText {
  const resolved = font.replace(/var\((--[\w-]+)\)/g, (_, token: string) =>
    getComputedStyle(document.documentElement).getPropertyValue(token),
  )
  return (text) => {
    const measuring = context()
    if (measuring.font !== resolved) measuring.font = resolved
    return measuring.measureText(text).width
  }
}

/** Infinity for a font whose letters differ in width. */
export function letterWidthIn(font: string): number {
  const measure = measureIn(font)
  const letter = measure('0')
  return measure('i') === letter && measure('W') === letter ? letter : Infinity
}

/** Quick for a font whose letters are all of one width, which most texts of a result consist of. */
export function measureMonospaceIn(font: string): MeasureText {
  const measure = measureIn(font)
  const letter = letterWidthIn(font)
  const isMonospace = Number.isFinite(letter)
  return (text) => (isMonospace && isPlainText(text) ? text.length * letter : measure(text))
}

/** Whether all its letters are in every font. */
export function isPlainText(text: string): boolean {
  return PLAIN.test(text)
}

const PLAIN = /^[\x20-\x7e]*$/
