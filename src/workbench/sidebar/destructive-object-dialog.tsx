/*
 * Shows a destructive statement for confirmation and hands its text to onConfirm. The request
 * brings a function that turns the cascade choice into a statement; preview and confirmation both
 * call it with the same choice, so they agree. The last request is kept in state, which leaves the
 * dialog its content after the caller has set the request to null.
 */
import { useState } from 'react'
import { CascadeWords } from '../editor/migrations/cascade-words'
import type { CascadeStart } from '../editor/migrations/read-cascade'
import { Checkbox } from '../ui/checkbox'
import { CodeBlock } from '../ui/code-block'
import { ConfirmDialog } from '../ui/confirm-dialog'

export interface DestructiveRequest {
  readonly verb: string // "Drop"
  readonly target: string
  readonly detail?: string
  /**
   * Called several times in each render and again on confirm, so it has to give the same text for
   * the same choice.
   */
  readonly build: (cascade: boolean) => string
  readonly cascadesFrom?: readonly CascadeStart[] // where the server can say what CASCADE drops
}

export interface DestructiveObjectDialogProps {
  request: DestructiveRequest | null
  onCancel: () => void
  onConfirm: (statement: string) => void
}

/** Asks before an object is dropped or emptied, and shows the exact statement that will run. */
export function DestructiveObjectDialog({
  request,
  onCancel,
  onConfirm,
}: DestructiveObjectDialogProps) {
  const [shown, setShown] = useState(request)
  const [cascade, setCascade] = useState(false)
  // Compared by identity: a new object with equal content also clears the choice of CASCADE.
  if (request && request !== shown) {
    setShown(request) // stays in view while the dialog fades
    setCascade(false)
  }
  if (!shown) return null
  const { verb, target, detail = 'This cannot be undone.', build, cascadesFrom } = shown
  // Where both calls give the same text, the checkbox is left out.
  const canCascade = build(true) !== build(false) // not every engine has CASCADE
  return (
    <ConfirmDialog
      open={request !== null}
      onOpenChange={onCancel}
      title={<span className="wrap-anywhere">{`${verb} ${target}?`}</span>}
      description={detail}
      details={
        <>
          <CodeBlock className="max-h-50 overflow-auto">{build(cascade)}</CodeBlock>
          {canCascade && (
            <label className="flex items-center gap-2">
              <Checkbox checked={cascade} onCheckedChange={(on) => setCascade(on === true)} />
              Cascade to dependent objects
            </label>
          )}
          {cascade && cascadesFrom && <CascadeWords starts={cascadesFrom} />}
        </>
      }
      confirmLabel={verb}
      onConfirm={() => onConfirm(build(cascade))}
    />
  )
}
