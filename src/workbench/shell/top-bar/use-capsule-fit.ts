// In a narrow window the capsule leaves out whole segments rather than cutting every one.

import { useLayoutEffect, useRef, type RefObject } from 'react'

const DROPPED_FIRST_TO_LAST = ['transport', 'version', 'schema']
// Where SQL runs in another schema, the bar has to say so, and the tab strip names the tab as well.
const DROPPED_BESIDE_WARNING = ['transport', 'version', 'database', 'object']
const LEAST_PX = 32 // for the start of a name and its ellipsis

/**
 * Returns a ref for the element that holds the segments. Its `data-dropped` lists those without room, which
 * their classes then hide, so that measuring needs no render.
 */
export function useCapsuleFit(hasWarning: boolean): RefObject<HTMLDivElement | null> {
  const path = useRef<HTMLDivElement>(null)
  // Runs after every render, since any text may have changed. The observer reports between layout and
  // painting, where measuring costs no layout of its own.
  useLayoutEffect(() => {
    const element = path.current
    if (!element) return
    const observer = new ResizeObserver(() => fit(element, hasWarning))
    observer.observe(element)
    return () => observer.disconnect()
  })
  return path
}

function fit(path: HTMLElement, hasWarning: boolean): void {
  const segments = hasWarning ? DROPPED_BESIDE_WARNING : DROPPED_FIRST_TO_LAST
  for (let count = 0; count <= segments.length; count++) {
    const dropped = segments.slice(0, count).join(' ')
    if (path.dataset.dropped !== dropped) path.dataset.dropped = dropped
    if (!isCutOff(path)) return
  }
  if (hasWarning) {
    if (path.scrollWidth > path.clientWidth) path.dataset.dropped += ' here' // the words of its button
    return
  }
  // What is left ends in an ellipsis. The database goes too where nothing but that would remain of it.
  const database = path.querySelector<HTMLElement>('[data-database]')
  const isSliver =
    database !== null && database.offsetWidth < Math.min(LEAST_PX, database.scrollWidth)
  if (isSliver || path.scrollWidth > path.clientWidth) path.dataset.dropped += ' database'
}

/** Compares fractions of a pixel: a segment that lacks a tenth of one already ends in an ellipsis. */
function isCutOff(path: HTMLElement): boolean {
  const text = document.createRange()
  return [...path.querySelectorAll('[data-measured]')].some((segment) => {
    text.selectNodeContents(segment)
    return text.getBoundingClientRect().width > segment.getBoundingClientRect().width + 0.05
  })
}
