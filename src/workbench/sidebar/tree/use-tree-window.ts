// Which rows of the tree are in sight? Only those and a few around them are in the page.

import { useCallback, useLayoutEffect, useState, type RefObject } from 'react'
import { computeRowWindow, ROW_HEIGHT_PX as ROW_PX, type RowWindow } from '../../ui/row-window'

const PAD_PX = 4 // above the first row and below the last
const OVERSCAN = 10
/**
 * Stands in for the height until the element is measured, since a height of 0 would leave hardly
 * any rows to draw.
 */
const UNMEASURED_PX = 600

export function useTreeWindow(tree: RefObject<HTMLElement | null>, rowCount: number) {
  const [view, setView] = useState({ top: 0, height: 0 })

  useLayoutEffect(() => {
    const element = tree.current
    if (!element) return
    // Rounds the position down to a whole row and hands back the old object when nothing changed,
    // so scrolling within one row causes no new state. With rows of 24 px, positions 48 to 71
    // would all give 48.
    const look = () => {
      const top = element.scrollTop - (element.scrollTop % ROW_PX)
      const height = element.clientHeight
      setView((before) =>
        before.top === top && before.height === height ? before : { top, height },
      )
    }
    // An observer also reports once when it starts observing, which supplies the first
    // measurement.
    const sizes = new ResizeObserver(look)
    sizes.observe(element)
    element.addEventListener('scroll', look, { passive: true })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', look)
    }
  }, [tree])

  // Scrolls by the least amount needed, and not at all when the row is fully in sight.
  const scrollIntoView = useCallback(
    (index: number) => {
      const element = tree.current
      if (!element) return
      const top = PAD_PX + index * ROW_PX
      const bottom = top + ROW_PX
      if (top < element.scrollTop) element.scrollTop = top
      else if (bottom > element.scrollTop + element.clientHeight) {
        element.scrollTop = bottom - element.clientHeight
      }
    },
    [tree],
  )

  // Rows begin below the padding, so the offset is shifted to count from the first row.
  const shown = computeRowWindow(
    rowCount,
    view.top - PAD_PX,
    view.height || UNMEASURED_PX,
    ROW_PX,
    OVERSCAN,
  )
  const padded: RowWindow = {
    ...shown,
    topPadPx: shown.topPadPx + PAD_PX,
    bottomPadPx: shown.bottomPadPx + PAD_PX,
  }
  return { ...padded, scrollIntoView }
}
