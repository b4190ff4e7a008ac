/*
 * Shows one image of a list in a dialog and lets the user walk through the rest. The parent owns
 * the position: it comes in as index, and each move or close goes back through onIndex. Arrow keys
 * and the two buttons share one function, step, so they follow the same rules. The only state kept
 * here is the last image shown, for the time after the parent has cleared the index.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useState, type KeyboardEvent } from 'react'
import type { AttachedImage } from '../../store/session/attached-image'
import { arrowTarget } from '../../ui/arrow-target'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog'
import { IconButton } from '../../ui/icon-button'
import { imageLabel } from './image-rules'

export interface ImagePreviewProps {
  images: readonly AttachedImage[]
  index: number | null // null, or one that is not there, closes it
  onIndex: (index: number | null) => void
}

/** One of several images as large as the window allows; the arrow keys lead to the others. */
export function ImagePreview({ images, index, onIndex }: ImagePreviewProps) {
  // With two images, an index of 2 finds nothing and gives undefined, which closes the dialog just
  // as null does.
  const current = index === null ? undefined : images[index]
  const [shown, setShown] = useState(current)
  // Setting state during render is allowed here because the comparison stops it after one repeat.
  // An undefined current is never stored.
  if (current && current !== shown) setShown(current) // the last image stays in view while the dialog fades
  const position = index ?? 0

  // Returns whether the key led to a move, so that the caller knows if the key is used up.
  function step(key: string): boolean {
    const next = arrowTarget(key, ['ArrowLeft', 'ArrowRight'], position, images.length)
    // A lone image has nowhere to go, so its arrow keys are left alone.
    if (next === undefined || images.length < 2) return false
    onIndex(next)
    return true
  }

  // Only closing is reported. Opening is up to the parent, by setting an index.
  return (
    <Dialog open={current !== undefined} onOpenChange={(open) => !open && onIndex(null)}>
      <DialogContent
        className="w-fit max-w-[min(94vw,980px)] min-w-80 gap-3 p-3.5"
        onKeyDown={(event: KeyboardEvent) => {
          // Keys that did not move the preview keep their usual effect.
          if (step(event.key)) event.preventDefault()
        }}
      >
        <DialogTitle className="sr-only">Image preview</DialogTitle>
        {shown && (
          <>
            <div className="flex min-w-0 items-center gap-1 pr-7">
              <DialogDescription className="min-w-0 flex-1 truncate text-12">
                {imageLabel(shown)}
              </DialogDescription>
              {images.length > 1 && (
                <>
                  <IconButton
                    variant="plain"
                    label="Previous image"
                    onClick={() => step('ArrowLeft')}
                  >
                    <ChevronLeft />
                  </IconButton>
                  <span className="text-12 text-fg-2 tabular-nums">
                    {position + 1} / {images.length}
                  </span>
                  <IconButton variant="plain" label="Next image" onClick={() => step('ArrowRight')}>
                    <ChevronRight />
                  </IconButton>
                </>
              )}
            </div>
            <img
              src={shown.dataUrl}
              alt={shown.name}
              draggable={false}
              className="mx-auto max-h-[78vh] max-w-full rounded-sm object-contain"
            />
          </>
        )}
      </DialogContent>
    </Dialog>
  )
}
