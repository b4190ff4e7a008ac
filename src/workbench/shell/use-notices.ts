// Which notices are in the top bar, and which above an open dialog, which makes the bar inert? Those from
// before the dialog stay in the bar: as cards they would cover a part of a large dialog.

import { useState } from 'react'
import { useShownError } from '../store/presentation/use-shown-error'
import { useUpdateToasts, type Toast } from '../store/use-update-toasts'
import { useModalOpen } from '../ui/use-modal-open'

export function useNotices(): {
  readonly inBar: readonly Toast[]
  readonly aboveDialog: readonly Toast[]
} {
  const toasts = useUpdateToasts((state) => state.toasts)
  const isModal = useModalOpen()
  const [before, setBefore] = useState<readonly Toast[] | undefined>()
  if (isModal !== (before !== undefined)) setBefore(isModal ? toasts : undefined)
  const shown = useShownError()
  const asShown = (toast: Toast) => ({ ...toast, detail: shown(toast.detail) }) // it may quote a server's error
  const isInBar = (toast: Toast) => !isModal || (before?.includes(toast) ?? true)
  return {
    inBar: toasts.filter(isInBar).map(asShown),
    aboveDialog: toasts.filter((toast) => !isInBar(toast)).map(asShown),
  }
}
