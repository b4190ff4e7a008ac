import { useRef, type KeyboardEvent, type PointerEvent } from 'react'
import { cn } from './cn'
import { ResizeIndicator } from './resize-indicator'

export interface ResizeHandleProps {
  label: string
  edge: 'left' | 'right' | 'top' | 'bottom' // the side of the resized panel on which the handle lies
  size: number
  min: number
  max: number
  keyStepPx?: number
  onResize: (size: number) => void // while dragging; the caller keeps the bounds
  onResizeEnd: () => void // the moment to save
  className?: string
}

/** Drags the size of the panel beside it: the element before it, or after it for a left or top edge. */
export function ResizeHandle({
  label,
  edge,
  size,
  min,
  max,
  keyStepPx = 8,
  onResize,
  onResizeEnd,
  className,
}: ResizeHandleProps) {
  const sideways = edge === 'left' || edge === 'right'
  const grows = edge === 'right' || edge === 'bottom' ? 1 : -1
  const drag = useRef<{ from: number; size: number } | null>(null)
  const place = (event: PointerEvent) => (sideways ? event.clientX : event.clientY)

  function start(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0) return
    event.preventDefault()
    const handle = event.currentTarget
    const panel = grows === 1 ? handle.previousElementSibling : handle.nextElementSibling
    const box = panel?.getBoundingClientRect()
    const measured = (sideways ? box?.width : box?.height) ?? 0
    drag.current = { from: place(event), size: measured > 0 ? measured : size }
    handle.setPointerCapture(event.pointerId)
    document.body.style.cursor = sideways ? 'col-resize' : 'row-resize'
  }

  function end() {
    if (!drag.current) return
    drag.current = null
    document.body.style.cursor = ''
    onResizeEnd()
  }

  function resizeWithKeys(event: KeyboardEvent) {
    const [back, forward] = sideways ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
    if (event.key !== back && event.key !== forward) return
    event.preventDefault()
    onResize(size + (event.key === forward ? 1 : -1) * grows * keyStepPx)
    onResizeEnd()
  }

  return (
    <div
      role="separator"
      aria-label={label}
      aria-orientation={sideways ? 'vertical' : 'horizontal'}
      aria-valuenow={Math.round(size)}
      aria-valuemin={min}
      aria-valuemax={max}
      tabIndex={0}
      onPointerDown={start}
      onPointerMove={(event) => {
        if (drag.current) onResize(drag.current.size + grows * (place(event) - drag.current.from))
      }}
      onLostPointerCapture={end} // after a release, and when the system takes the pointer away
      onKeyDown={resizeWithKeys}
      className={cn(
        'group relative z-10 shrink-0 touch-none outline-none',
        sideways ? '-mx-0.75 w-1.5 cursor-col-resize' : '-my-0.75 h-1.5 cursor-row-resize',
        className,
      )}
    >
      <ResizeIndicator orientation={sideways ? 'vertical' : 'horizontal'} />
    </div>
  )
}
