/*
 * Draws a titled strip with a close button above a JSON value. It does not know whether it is
 * open: the caller renders it while there is something to show, and stops doing so in onClose.
 */
import { X } from 'lucide-react'
import type { ReactNode } from 'react'
import { IconButton } from '../../ui/icon-button'
import { Strip } from '../../ui/strip'
import { JsonAnswer } from '../json-answer'

/** A document of the cluster, below the list that it belongs to. */
export function ShownDocument({
  title,
  value,
  onClose,
}: {
  title: ReactNode
  value: unknown
  onClose: () => void
}) {
  return (
    <section className="flex min-h-30 flex-1 flex-col border-t border-line">
      <Strip className="pl-4">
        <h3 className="mr-auto truncate font-semibold">{title}</h3>
        <IconButton variant="plain" label="Close" onClick={onClose}>
          <X />
        </IconButton>
      </Strip>
      <JsonAnswer value={value} />
    </section>
  )
}
