import { Ellipsis } from 'lucide-react'
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { IconButton } from '../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover'

/** The last buttons of the footer. Where it has no room for them, they wait behind a single one. */
export function FoldingTools({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)

  // A footer that grows hides the button, and its popover would be left in the window's corner.
  useEffect(() => {
    if (!open || !button.current) return
    const sizes = new ResizeObserver(([size]) => size?.contentRect.width === 0 && setOpen(false))
    sizes.observe(button.current)
    return () => sizes.disconnect()
  }, [open])

  return (
    <>
      <div className="contents @max-[400px]/footer:hidden">{children}</div>
      <Popover open={open} onOpenChange={setOpen}>
        <PopoverTrigger ref={button} asChild>
          <IconButton variant="plain" label="Result tools" className="@min-[400px]/footer:hidden">
            <Ellipsis />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="end"
          aria-label="Result tools"
          className="flex w-auto items-center gap-0.5 p-1"
        >
          {children}
        </PopoverContent>
      </Popover>
    </>
  )
}
