// Copies the open SQLite database to another file, while it stays open.

import { useState } from 'react'
import { errorText } from '../../../shared/errors/error-text'
import { ipc } from '../../base/ipc'
import { pathLabel } from '../../store/presentation/path-label'
import { usePresenting } from '../../store/presentation/use-presenting'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Notice } from '../../ui/notice'
import type { JobDialogProps } from './job-dialog'
import { backupSize } from './backup-size'

type Copy =
  | { readonly state: 'idle' }
  | { readonly state: 'running' }
  | { readonly state: 'done'; readonly filePath: string; readonly bytes: number }
  | { readonly state: 'failed'; readonly message: string }

export function SqliteBackupDialog({ open, onOpenChange }: JobDialogProps) {
  const database = useSession((session) => session.activeConfig?.database)
  const presenting = usePresenting()
  const shownError = useShownError()
  const [copy, setCopy] = useState<Copy>({ state: 'idle' })
  const isRunning = copy.state === 'running'

  async function run() {
    setCopy({ state: 'running' })
    try {
      const written = await ipc.conn.sqliteBackupCopy()
      setCopy(written ? { state: 'done', ...written } : { state: 'idle' })
    } catch (error) {
      setCopy({ state: 'failed', message: errorText(error) })
    }
  }

  function change(opened: boolean) {
    if (!isRunning) setCopy({ state: 'idle' }) // a running copy goes on, and its end is reported
    onOpenChange(opened)
  }

  return (
    <Dialog open={open} onOpenChange={change}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Export database file copy</DialogTitle>
          <DialogDescription className="wrap-anywhere">
            Writes a consistent copy of{' '}
            {presenting ? 'the database' : <span className="font-mono">{database}</span>} to a new
            file. The database stays open and writable while it is copied.
          </DialogDescription>
        </DialogHeader>
        {copy.state === 'done' && (
          <Notice>
            Saved {backupSize(copy.bytes)} to{' '}
            <span className="font-mono">{pathLabel(presenting, copy.filePath)}</span>.
          </Notice>
        )}
        {copy.state === 'failed' && <Notice tone="danger">{shownError(copy.message)}</Notice>}
        <DialogFooter>
          <Button type="button" onClick={() => change(false)}>
            Close
          </Button>
          <Button
            type="button"
            variant="primary"
            data-autofocus
            disabled={isRunning}
            onClick={() => void run()}
          >
            {isRunning ? 'Copying…' : 'Choose file and copy…'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
