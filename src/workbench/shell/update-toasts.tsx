import { CircleCheck, TriangleAlert, X } from 'lucide-react'
import { useId } from 'react'
import { readableText } from '../base/readable-text'
import { useUpdateToasts, type Toast } from '../store/use-update-toasts'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'

/** The short messages at the corner of the canvas, above everything else. The assistant beside it stays usable. */
export function UpdateToasts() {
  const toasts = useUpdateToasts((state) => state.toasts)
  return (
    <div
      role="status"
      aria-live="polite"
      data-toasts=""
      // A dialog needs its buttons, which are at its right.
      className="pointer-events-none fixed right-[calc(anchor(--right-rail_left,0px)+12px)] bottom-12 z-100 flex w-85 flex-col gap-2 in-[[data-scroll-locked]:has([data-modal])]:right-auto in-[[data-scroll-locked]:has([data-modal])]:bottom-3 in-[[data-scroll-locked]:has([data-modal])]:left-3"
    >
      {toasts.map((toast) => (
        <ToastCard key={toast.id} {...toast} />
      ))}
    </div>
  )
}

function ToastCard({ id, tone, title, detail, actions }: Toast) {
  const dismiss = useUpdateToasts((state) => state.dismiss)
  const titleId = useId()
  return (
    <div className="pointer-events-auto flex gap-2.5 rounded-lg bg-raised p-3 text-13 shadow-popover">
      {tone === 'warn' ? (
        <TriangleAlert className="mt-0.5 size-4 text-warning" />
      ) : (
        <CircleCheck className="mt-0.5 size-4 text-accent" />
      )}
      <div className="min-w-0 flex-1">
        <p id={titleId} className="font-semibold wrap-anywhere">
          {title}
        </p>
        {detail && <p className="mt-0.5 text-12 wrap-anywhere text-fg-2">{readableText(detail)}</p>}
        {actions.length > 0 && (
          <div className="mt-2 flex flex-wrap gap-1">
            {actions.map(({ label, run }, index) => (
              <Button
                key={label}
                type="button"
                size="xs"
                aria-describedby={titleId}
                variant={index === 0 ? 'secondary' : 'ghost'}
                onClick={run}
              >
                {label}
              </Button>
            ))}
          </div>
        )}
      </div>
      <IconButton
        label="Dismiss"
        aria-describedby={titleId}
        variant="plain"
        onClick={() => dismiss(id)}
      >
        <X />
      </IconButton>
    </div>
  )
}
