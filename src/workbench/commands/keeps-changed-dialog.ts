// Does an open dialog hold work that would be lost if another dialog, or another tab, took its place?

import { useUpdateToasts } from '../store/use-update-toasts'

const SHOWN_MS = 6_000

/** Whether an open dialog holds such work. If so, tells the user to finish there first. */
export function keepsChangedDialog(): boolean {
  const dialog = document.querySelector('[data-modal][data-changed][data-state="open"]')
  if (!dialog) return false
  const title = document.getElementById(dialog.getAttribute('aria-labelledby') ?? '')?.textContent
  useUpdateToasts.getState().push(
    {
      id: 'changed-dialog',
      tone: 'warn',
      actions: [],
      title: `Finish or close “${title}” first`,
      detail: 'What you entered there is not saved yet.',
    },
    SHOWN_MS,
  )
  return true
}
