import { CircleCheck, TriangleAlert, X } from 'lucide-react'
import { useModalOpen } from '../../ui/use-modal-open'
import { useSession } from '../../store/use-session'
import { useUpdateToasts } from '../../store/use-update-toasts'
import { Button } from '../../ui/button'
import { cn } from '../../ui/cn'
import { IconButton } from '../../ui/icon-button'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover'
import { ToolbarGroup } from '../../ui/toolbar-group'
import { ToastCard } from '../toast-card'
import { useNotices } from '../use-notices'

/**
 * Shows notices that need no answer: the newest with its first action, and all of them in full behind it.
 * They are in the bar, where they cover nothing that can be clicked.
 */
export function Notices() {
  const isModal = useModalOpen()
  return (
    <div
      role="status"
      aria-live="polite"
      data-toasts={isModal ? undefined : ''}
      className="min-w-0"
    >
      <NewestNotice />
    </div>
  )
}

function NewestNotice() {
  const { inBar: toasts } = useNotices()
  const dismiss = useUpdateToasts((state) => state.dismiss)
  const hasTransaction = useSession((session) => session.txnState !== 'none')
  const newest = toasts.at(-1)
  if (!newest) return null
  const { id, tone, title, detail } = newest
  const [action] = newest.actions
  const isWarning = tone === 'warn'
  return (
    <ToolbarGroup className={isWarning ? 'inset-ring-warning' : 'inset-ring-accent'}>
      <Popover>
        <PopoverTrigger asChild>
          <button
            type="button"
            title={detail ? `${title}\n${detail}` : title}
            className="flex h-7 min-w-0 items-center gap-1.5 rounded-pill px-2 text-12 outline-none hover:bg-control focus-visible:shadow-focus data-[state=open]:bg-control"
          >
            {isWarning ? (
              <TriangleAlert className="size-4 shrink-0 text-warning" />
            ) : (
              <CircleCheck className="size-4 shrink-0 text-accent" />
            )}
            <span
              className={cn(
                'max-w-70 truncate font-medium max-[1280px]:max-w-28',
                hasTransaction && 'max-[1100px]:sr-only', // there is no room for both
              )}
            >
              {title}
            </span>
            {detail && <span className="sr-only">{detail}</span>}
            {toasts.length > 1 && <span className="text-fg-2">+{toasts.length - 1}</span>}
          </button>
        </PopoverTrigger>
        <PopoverContent aria-label="Notices" align="end" className="flex w-85 flex-col gap-1 p-1">
          {toasts.toReversed().map((toast) => (
            <ToastCard key={toast.id} {...toast} />
          ))}
        </PopoverContent>
      </Popover>
      {action && (
        <Button type="button" size="xs" variant="ghost" onClick={action.run}>
          {action.label}
        </Button>
      )}
      <IconButton label="Dismiss" variant="plain" onClick={() => dismiss(id)}>
        <X />
      </IconButton>
    </ToolbarGroup>
  )
}
