import { useModalOpen } from '../ui/use-modal-open'
import { ToastCard } from './toast-card'
import { useNotices } from './use-notices'

/**
 * Shows the notices that arrive while a dialog is open, which makes the top bar inert. They are in the corner
 * that most dialogs leave free, above a page that takes no clicks anyway.
 */
export function UpdateToasts() {
  const { aboveDialog } = useNotices()
  const isModal = useModalOpen()
  return (
    <div
      role="status"
      aria-live="polite"
      data-toasts={isModal ? '' : undefined}
      className="pointer-events-none fixed bottom-3 left-3 z-100 flex w-85 flex-col gap-2"
    >
      {aboveDialog.map((toast) => (
        <div key={toast.id} className="pointer-events-auto rounded-lg bg-raised shadow-popover">
          <ToastCard {...toast} />
        </div>
      ))}
    </div>
  )
}
