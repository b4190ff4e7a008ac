// How wide is a text in one of the grid's fonts? It is measured on a canvas, so that the page is not laid out for it.

import type { MeasureText } from './auto-fit-width'

const context = () => (canvas ??= new OffscreenCanvas(1, 1).getContext('2d')!)
let canvas: OffscreenCanvasRenderingContext2D | undefined

/** Returns a function that measures texts. `font` is written as in CSS; its families may be a design token. */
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

/** Returns the width of every letter, or Infinity for a font whose letters differ in width. */
export function letterWidthIn(font: string): number {
  const measure = measureIn(font)
  const letter = measure('0')
  return measure('i') === letter && measure('W') === letter ? letter : Infinity
}

/** Like `measureIn`, but quicker for plain texts in a font whose letters are all of one width. */
export function measureMonospaceIn(font: string): MeasureText {
  const measure = measureIn(font)
  const letter = letterWidthIn(font)
  const isMonospace = Number.isFinite(letter)
  return (text) => (isMonospace && isPlainText(text) ? text.length * letter : measure(text))
}

/** Whether the text has only characters that every font contains. */
export function isPlainText(text: string): boolean {
  return PLAIN.test(text)
}

const PLAIN = /^[\x20-\x7e]*$/
