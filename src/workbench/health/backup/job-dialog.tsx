// The frame of the dialogs that start a job of PostgreSQL's programs. While one runs, it cannot be closed.

import { useState, type ReactNode } from 'react'
import type { OpenedConnection } from '../../store/session/connection'
import { useSession } from '../../store/use-session'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'

export interface JobDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

export function JobDialog({
  open,
  onOpenChange,
  isBusy,
  title,
  description,
  children,
}: JobDialogProps & {
  isBusy: boolean
  title: string
  description: string
  children: (connection: OpenedConnection | null) => ReactNode
}) {
  const connection = useFormConnection(isBusy)
  return (
    <Dialog open={open} onOpenChange={(opened) => !isBusy && onOpenChange(opened)}>
      <DialogContent
        hideClose={isBusy}
        isChanged={false} // its options are kept
        className="flex max-w-156 flex-col gap-0 overflow-hidden p-0"
      >
        <DialogHeader className="px-5 pt-5 pb-3.5">
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        {children(connection)}
      </DialogContent>
    </Dialog>
  )
}

/** Returns the connection that the form is for. While a job runs, this stays the same even if it is lost. */
function useFormConnection(isBusy: boolean): OpenedConnection | null {
  const active = useSession((session) => session.activeConfig)
  const [shown, setShown] = useState(active)
  if (!isBusy && shown !== active) setShown(active)
  return shown
}

export function FormBody({ children }: { children: ReactNode }) {
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2.5 overflow-y-auto px-5 pb-4">{children}</div>
  )
}

export function FormFooter({ children }: { children: ReactNode }) {
  return (
    <footer className="flex h-13 shrink-0 items-center justify-end gap-2 border-t border-line bg-surface px-5">
      {children}
    </footer>
  )
}
