// Asks before a write to the cluster. Every way of closing the dialog answers, since the caller waits for it.

import { useState, type FormEvent } from 'react'
import { useOsStore, type OsConfirmRequest } from '../../store/opensearch/use-os-store'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { TypedConfirmation } from '../../ui/typed-confirmation'
import { ProdNotice } from './prod-notice'

export function OsConfirmDialog() {
  const request = useOsStore((store) => store.confirm)
  const [asked, setAsked] = useState(request)
  const [typed, setTyped] = useState('')
  if (request && request !== asked) {
    setAsked(request) // stays in view while the dialog fades
    setTyped('')
  }
  if (!asked) return null
  const { title, description, confirmLabel, destructive, typeToConfirm = '', prod } = asked
  const isReady = typed === typeToConfirm

  function submit(event: FormEvent) {
    event.preventDefault()
    if (isReady) answer(request, true)
  }

  return (
    <Dialog open={request !== null} onOpenChange={() => answer(request, false)}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle className="wrap-anywhere">{title}</DialogTitle>
          <DialogDescription className="wrap-anywhere">{description}</DialogDescription>
        </DialogHeader>
        <form onSubmit={submit} className="contents">
          {prod && <ProdNotice>The change applies to production data.</ProdNotice>}
          {typeToConfirm !== '' && (
            <TypedConfirmation expected={typeToConfirm} value={typed} onChange={setTyped} />
          )}
          <DialogFooter>
            <Button type="button" onClick={() => answer(request, false)}>
              Cancel
            </Button>
            <Button
              type="submit"
              variant={destructive ? 'destructive' : 'secondary'}
              data-runs=""
              disabled={!isReady}
              data-autofocus={typeToConfirm === '' ? '' : undefined}
            >
              {confirmLabel}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/** Answers the caller, but only once: the request is removed first. */
function answer(request: OsConfirmRequest | null, confirmed: boolean): void {
  if (!request || useOsStore.getState().confirm !== request) return
  useOsStore.getState().setConfirm(null)
  request.resolve(confirmed)
}
