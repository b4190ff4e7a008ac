/*
 * Shows the images waiting to be sent, each with a button to preview and one to remove it,
 * followed by a spinner for each one still being prepared. Both lists belong to the caller, and a
 * removal is only reported, so the thumbnail goes when the caller passes a shorter list. The one
 * piece of state here is the previewed position, shared with ImagePreview. Images in preparation
 * cannot be previewed or removed here.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import type { AttachedImage } from '../../store/session/attached-image'
import { Spinner } from '../../ui/spinner'
import { imageLabel } from './image-rules'
import { ImagePreview } from './image-preview'
import type { Attachments } from './use-attachments'

export interface ImageTrayProps {
  images: readonly AttachedImage[]
  preparing: Attachments['preparing']
  /**
   * Gets the id and not the position, because positions shift when an earlier image goes.
   */
  onRemove: (id: string) => void
}

/** The images attached to the next message. */
export function ImageTray({ images, preparing, onRemove }: ImageTrayProps) {
  // Null while nothing is previewed. If the list shrinks until this position is gone, the preview
  // closes by itself: index 1 finds nothing once one image is left.
  const [index, setIndex] = useState<number | null>(null)
  // With both lists empty, the list element has no children and hides, padding included. The
  // remove button is merely transparent until hover or focus, so the Tab key still reaches it.
  return (
    <>
      <ul aria-label="Attached images" className="flex flex-wrap gap-1.5 px-2 pt-2 empty:hidden">
        {images.map((image, position) => (
          <li key={image.id} className="group relative size-13">
            <button
              type="button"
              aria-label={`Preview image ${position + 1}: ${image.name}`}
              title={imageLabel(image)}
              onClick={() => setIndex(position)}
              className="block size-full overflow-hidden rounded-sm outline-none focus-visible:shadow-focus"
            >
              <img
                src={image.dataUrl}
                alt=""
                draggable={false}
                className="size-full object-cover"
              />
            </button>
            <button
              type="button"
              aria-label={`Remove image ${position + 1}`}
              title={`Remove image ${position + 1}`}
              onClick={() => onRemove(image.id)}
              className="absolute -top-1 -right-1 flex size-4.5 items-center justify-center rounded-pill bg-raised text-fg opacity-0 shadow-popover outline-none group-focus-within:opacity-100 group-hover:opacity-100 focus-visible:shadow-focus"
            >
              <X className="size-3" />
            </button>
          </li>
        ))}
        {preparing.map(({ id, text }) => (
          <li
            key={id}
            title={`Preparing ${text}`}
            className="flex size-13 items-center justify-center rounded-sm bg-control text-fg-2"
          >
            <Spinner />
            <span className="sr-only">Preparing {text}</span>
          </li>
        ))}
      </ul>
      <ImagePreview images={images} index={index} onIndex={setIndex} />
    </>
  )
}
