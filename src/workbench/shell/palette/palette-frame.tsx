// Shows the palette above the window. The kit's dialog is too slow for something that is used while typing:
// it makes the browser style the whole page again, and returns the focus a moment late.

import { DismissableLayer, FocusScope } from 'radix-ui/internal'
import { useId, useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'

export function PaletteFrame({ onClose, children }: { onClose: () => void; children: ReactNode }) {
  const description = useId()
  // A dialog below would take a click on the palette for one outside itself, and close.
  const [coversDialog] = useState(() => document.querySelector('[data-modal]') !== null)
  return createPortal(
    <div
      onMouseDown={(event) => {
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault() // the focus stays in the search field
        if (event.target === event.currentTarget) onClose()
      }}
      onWheel={(event) => event.stopPropagation()} // a dialog below blocks scrolling everywhere else
      className="pointer-events-auto fixed inset-0 z-50 flex items-start justify-center bg-(--overlay) px-4 pt-[14vh] contain-strict"
    >
      <FocusScope.Root asChild trapped loop onUnmountAutoFocus={(event) => event.preventDefault()}>
        <DismissableLayer.Root
          role="dialog"
          aria-modal
          aria-label="Command palette"
          aria-describedby={description}
          data-modal=""
          data-state="open"
          disableOutsidePointerEvents={coversDialog}
          onEscapeKeyDown={(event) => {
            event.preventDefault() // or a screen behind the palette would close, too
            onClose()
          }}
          className="flex max-h-[min(30rem,72vh)] w-150 flex-col overflow-hidden rounded-lg bg-raised text-13 text-fg shadow-dialog outline-none"
        >
          <p id={description} hidden>
            Search tables, tabs, saved queries, connections, and actions
          </p>
          {children}
        </DismissableLayer.Root>
      </FocusScope.Root>
    </div>,
    document.body,
  )
}
