/*
 * Puts a drag handle below an editor whose height the caller keeps: a new size is rounded, then
 * held between min and max, so 900.4 arrives as 800 by default.
 */
import { clamp } from '../base/clamp'
import { ResizeHandle } from '../ui/resize-handle'

export interface SplitHandleProps {
  height: number // of the editor above it, kept by the caller
  onResize: (height: number) => void
  min?: number
  max?: number
}

export function SplitHandle({ height, onResize, min = 80, max = 800 }: SplitHandleProps) {
  return (
    <ResizeHandle
      label="Resize editor"
      edge="bottom"
      size={height}
      min={min}
      max={max}
      keyStepPx={20}
      onResize={(size) => onResize(clamp(Math.round(size), min, max))}
      onResizeEnd={() => {}}
    />
  )
}
