// Which part of the diagram does the canvas show? All of it, until the user pans or zooms.

import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { Rect } from './card-geometry'
import { fitView, zoomAt, type ViewTransform } from './view-transform'

const MIN_SIDE_PX = 50 // a smaller canvas is still opening or closing

export function useDiagramView(bounds: Rect, isComplete: boolean) {
  const canvas = useRef<HTMLDivElement>(null)
  const isMovedByUser = useRef(false)
  const [size, setSize] = useState({ width: 800, height: 600 })
  const [view, setView] = useState<ViewTransform>({ x: 24, y: 24, scale: 1 })
  const { width, height } = size
  const hasCards = bounds.w > 0

  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight })
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [])

  const fitByItself = useEffectEvent(() => {
    if (isMovedByUser.current || !hasCards || width < MIN_SIDE_PX || height < MIN_SIDE_PX) return
    setView(fitView(bounds, width, height))
  })
  // Fits the diagram again once the columns are loaded, since they make the cards larger.
  useLayoutEffect(() => fitByItself(), [width, height, hasCards, isComplete])

  useLayoutEffect(() => {
    const element = canvas.current
    if (!element) return
    // React's own listener could not keep the page from scrolling.
    const zoomByWheel = (event: WheelEvent) => {
      event.preventDefault()
      isMovedByUser.current = true
      const { left, top } = element.getBoundingClientRect()
      const factor = Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0015))
      setView((shown) => zoomAt(shown, event.clientX - left, event.clientY - top, factor))
    }
    element.addEventListener('wheel', zoomByWheel, { passive: false })
    return () => element.removeEventListener('wheel', zoomByWheel)
  }, [])

  return {
    canvas,
    size,
    view,
    fit(to: Rect) {
      isMovedByUser.current = false
      setView(fitView(to, width, height))
    },
    zoom(factor: number) {
      isMovedByUser.current = true
      setView((shown) => zoomAt(shown, width / 2, height / 2, factor))
    },
    pan(x: number, y: number, isMeant = true) {
      if (isMeant) isMovedByUser.current = true
      setView((shown) => ({ ...shown, x, y }))
    },
  }
}

export type DiagramView = ReturnType<typeof useDiagramView>
