/*
 * Shows the number of selected Redis keys while bulk mode is on, and deletes those keys after a
 * confirmation. The mode, the selection and the database number come from the session store; only
 * the open confirmation and the last result with failures are held here. The trash button opens
 * the confirmation, which runs the store's bulk delete, and a result with failures opens a second
 * dialog that lists each key with its error.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { counted } from '../../../shared/plural'
import type { RedisBulkDeleteResult } from '../../../shared/redis/records'
import { displayRedisKey } from '../../../shared/redis/wire-key'
import { useRedisWriteGate } from '../../store/redis/redis-write-gate'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { ActionDialog } from '../dialogs/action-dialog'

/**
 * Limits the rows that a dialog draws, as a selection may be far longer: 120 lines give 50 rows
 * and then "and 70 more".
 */
const MOST_LISTED = 50

/** How many keys are selected, and their deletion. */
export function BulkSelection() {
  const isOn = useSession((session) => session.redisBulkMode)
  const selected = useSession((session) => session.selectedRedisKeys)
  const count = selected.size
  const db = useSession((session) => session.redisDb)
  const { canWrite, prod, reason } = useRedisWriteGate()
  const [isAsking, setAsking] = useState(false)
  // Not null only after a deletion with failures. Setting it back to null takes the second dialog
  // away.
  const [outcome, setOutcome] = useState<RedisBulkDeleteResult | null>(null)

  async function deleteSelected() {
    const result = await useSession.getState().bulkDeleteSelectedRedisKeys()
    // A deletion without failures ends silently; the second dialog is only for keys that remain.
    if (result.failed.length > 0) setOutcome(result)
  }

  // The dialogs stand outside the `isOn` check, so leaving bulk mode hides the strip without
  // unmounting an open dialog. With `prod` set, the text to type is the bare number, such as 1200,
  // without the group separators that the strip may show.
  return (
    <>
      {isOn && (
        <div className="flex h-8 shrink-0 items-center gap-1 pr-2 pl-3.5">
          <span className="mr-auto text-fg-2 tabular-nums">{count.toLocaleString()} selected</span>
          <Button
            type="button"
            variant="ghost"
            size="icon-sm"
            aria-label="Delete selected"
            title={reason ?? 'Delete selected keys'}
            disabled={count === 0 || !canWrite}
            onClick={() => setAsking(true)}
          >
            <Trash2 />
          </Button>
          <Button
            type="button"
            size="xs"
            onClick={() => useSession.getState().toggleRedisBulkMode()}
          >
            Done
          </Button>
        </div>
      )}
      <ActionDialog
        open={isAsking}
        onOpenChange={setAsking}
        title={`Delete ${counted(count, 'key')}?`}
        description={`UNLINK in db${db} — this cannot be undone.`}
        confirmLabel="Delete all"
        typeToConfirm={prod ? String(count) : null}
        onConfirm={deleteSelected}
      >
        <KeyList lines={[...selected].map(displayRedisKey)} />
      </ActionDialog>
      {outcome && <Failures outcome={outcome} onClose={() => setOutcome(null)} />}
    </>
  )
}

/**
 * Mounted only while there is an outcome, so `open` is constant and closing means that the parent
 * drops the outcome. Confirming has nothing left to do, hence the empty `onConfirm`.
 */
function Failures({
  outcome: { deleted, failed },
  onClose,
}: {
  outcome: RedisBulkDeleteResult
  onClose: () => void
}) {
  return (
    <ActionDialog
      open
      onOpenChange={onClose}
      title={`${counted(failed.length, 'key')} could not be deleted`}
      description={`${counted(deleted.length, 'key')} deleted. The failed keys stay selected.`}
      confirmLabel="OK"
      destructive={false}
      onConfirm={async () => {}}
    >
      <KeyList lines={failed.map(({ key, error }) => `${displayRedisKey(key)} — ${error}`)} />
    </ActionDialog>
  )
}

function KeyList({ lines }: { lines: readonly string[] }) {
  // Zero or less when all lines fit, so the closing row appears from 51 lines on.
  const more = lines.length - MOST_LISTED
  return (
    <ul className="max-h-60 overflow-y-auto rounded-sm bg-control px-2.5 py-2 font-mono text-12/4.5 wrap-anywhere select-text">
      {lines.slice(0, MOST_LISTED).map((line, index) => (
        <li key={index}>{line}</li>
      ))}
      {more > 0 && <li className="font-sans text-fg-2">and {more.toLocaleString()} more</li>}
    </ul>
  )
}
