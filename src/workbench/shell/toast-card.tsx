import { CircleCheck, TriangleAlert, X } from 'lucide-react'
import { useId } from 'react'
import { readableText } from '../base/readable-text'
import { useUpdateToasts, type Toast } from '../store/use-update-toasts'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'

/** A notice with all that it says and offers. */
export function ToastCard({ id, tone, title, detail, actions }: Toast) {
  const dismiss = useUpdateToasts((state) => state.dismiss)
  const titleId = useId()
  return (
    <div className="flex gap-2.5 p-3 text-13">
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
                data-runs=""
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
