// Which notices are in the top bar, and which above an open dialog, which makes the bar inert? Those from
// before the dialog stay in the bar: as cards they would cover a part of a large dialog.

import { useState } from 'react'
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
  if (!isModal) return { inBar: toasts, aboveDialog: [] }
  const isFromBefore = (toast: Toast) => before?.includes(toast) ?? true
  return {
    inBar: toasts.filter(isFromBefore),
    aboveDialog: toasts.filter((toast) => !isFromBefore(toast)),
  }
}
