// Shows the statements that mend a finding before anything runs: to copy, to open in a tab, or to run here.

import { useEffect, useRef, useState } from 'react'
import { useShownError } from '../../store/presentation/use-shown-error'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CodeBlock } from '../../ui/code-block'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { Notice } from '../../ui/notice'
import { useCopied } from '../../ui/use-copied'
import type { HealthFix } from '../result/health-result'
import { useFixRun, type FixRun, type FixRunOptions } from './use-fix-run'

export interface FixDialogProps extends Pick<FixRunOptions, 'onStart' | 'onEnd'> {
  fix: HealthFix | null // null while it is closed
  onClose: () => void
}

export function FixDialog({ fix, onClose, ...events }: FixDialogProps) {
  return fix && <OpenDialog fix={fix} onClose={onClose} {...events} />
}

function OpenDialog({ onClose, ...options }: FixDialogProps & { fix: HealthFix }) {
  const { action, title } = options.fix
  const [connection] = useState(() => useSession.getState().activeConfig)
  const { run, start, cancel } = useFixRun({ ...options, connection })
  const shown = useShownError()
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(action.sql))
  const isReadOnly = useSession((session) => session.activeConfig?.readOnly === true)
  const isBusy = isUnderWay(run)
  const dialog = useRef<HTMLDivElement>(null)

  useEffect(() => {
    // The button that was pressed may be disabled now, and would lose the next key.
    if (document.activeElement?.matches('body, :disabled')) dialog.current?.focus()
  }, [run.state])

  function openInEditor() {
    useSession.getState().reuseHistoryQuery(action.sql)
    onClose()
  }

  return (
    <Dialog open onOpenChange={(open) => !open && !isBusy && onClose()}>
      <DialogContent ref={dialog} className="max-w-140" hideClose={isBusy}>
        <DialogHeader>
          <DialogTitle>{action.label}</DialogTitle>
          <DialogDescription>{title}</DialogDescription>
        </DialogHeader>
        <div className="flex flex-col gap-1.5">
          <p className="text-12 text-fg-2">Preview SQL</p>
          <CodeBlock aria-label="SQL preview" className="max-h-60 overflow-y-auto">
            {action.sql}
          </CodeBlock>
          <p className="text-12 text-fg-2">
            Nothing runs until you press Run. It goes through the production gate and safe mode like
            any statement from the editor.
            {isReadOnly &&
              ' This connection is read-only, so the fix can only be copied or opened.'}
          </p>
        </div>
        {run.state === 'failed' && <Notice tone="danger">{shown(run.message)}</Notice>}
        {run.state === 'stopped' && <Notice>{run.message}</Notice>}
        {run.state === 'done' && <Notice>{action.label}: done.</Notice>}
        <DialogFooter>
          <Button type="button" variant="ghost" onClick={copy}>
            {isCopied ? 'Copied' : 'Copy'}
          </Button>
          <Button type="button" disabled={isBusy} onClick={openInEditor}>
            Open in editor
          </Button>
          {(run.state === 'running' || run.state === 'cancelling') && (
            <Button
              type="button"
              disabled={run.state === 'cancelling'}
              onClick={() => void cancel()}
            >
              {run.state === 'cancelling' ? 'Cancelling…' : 'Cancel'}
            </Button>
          )}
          <Button
            type="button"
            variant={action.destructive ? 'destructive' : 'primary'}
            disabled={isReadOnly || isBusy || run.state === 'done'}
            onClick={() => void start()}
          >
            {isBusy ? 'Running…' : 'Run'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function isUnderWay({ state }: FixRun): boolean {
  return state === 'asking' || state === 'running' || state === 'cancelling'
}
