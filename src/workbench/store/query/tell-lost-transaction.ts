// Shows a toast when a transaction has ended with its connection and no tab was there to say so.

import { useUpdateToasts } from '../use-update-toasts'

export function tellLostTransaction(): void {
  useUpdateToasts.getState().push({
    tone: 'warn',
    title: 'The open transaction ended with the connection',
    detail: 'What was not committed has been rolled back.',
    actions: [],
    isOfConnection: true,
  })
}
