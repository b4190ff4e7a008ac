/*
 * Shows a question's images as buttons and opens the clicked one in a preview. The only state is
 * the open position: a thumbnail sets it, and ImagePreview reads it, moves it with its arrows and
 * sets it to null to close.
 */
import { useState } from 'react'
import type { AttachedImage } from '../../store/session/attached-image'
import { cn } from '../../ui/cn'
import { imageLabel } from './image-rules'
import { ImagePreview } from './image-preview'

/** The images that went with a question. */
export function ImageGrid({ images }: { images: readonly AttachedImage[] }) {
  const [index, setIndex] = useState<number | null>(null)
  // A single image is shown whole in its own proportions, while several are cropped to equal
  // squares.
  const isAlone = images.length === 1
  return (
    <div className="flex flex-wrap justify-end gap-1">
      {images.map((image, position) => (
        <button
          key={image.id}
          type="button"
          aria-label={`Open image ${position + 1} of ${images.length}: ${image.name}`}
          title={imageLabel(image)}
          onClick={() => setIndex(position)}
          className="max-w-full overflow-hidden rounded-sm outline-none focus-visible:shadow-focus"
        >
          <img
            src={image.dataUrl}
            alt=""
            draggable={false}
            className={cn(isAlone ? 'max-h-37.5 max-w-full' : 'size-14 object-cover')}
          />
        </button>
      ))}
      <ImagePreview images={images} index={index} onIndex={setIndex} />
    </div>
  )
}
