// Compares two schemas, live or kept from another day, and writes the script from the first to the second.

import { Camera, Check, Copy, Trash2 } from 'lucide-react'
import { useMemo, useRef, useState, type FormEvent } from 'react'
import type { SchemaInfo } from '../../../shared/schema/schema-info'
import type { SchemaSnapshotMeta } from '../../../shared/schema/schema-snapshot'
import { SqlCodeEditor } from '../../editor/sql-code-editor'
import {
  useActiveConnectionLabel,
  useConnectionLabel,
} from '../../store/presentation/connection-label'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { ConfirmDialog } from '../../ui/confirm-dialog'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { FieldError } from '../../ui/field-error'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Notice } from '../../ui/notice'
import { Strip } from '../../ui/strip'
import { useCopied } from '../../ui/use-copied'
import { ChoiceField } from '../inputs/choice-field'
import { buildMigration } from './build-migration'
import { computeDiff } from './compute-diff'
import { diffSummary } from './diff-summary'
import { useSnapshots } from './use-snapshots'

/**
 * Lets the user pick an old and a new source, and shows the migration between them as text to read
 * and copy; nothing here runs it. The dialog keeps only the two chosen ids and looks their schemas
 * up in the snapshots hook on each render. Choosing a source asks the hook to read it, and once
 * both schemas are there, Migration computes the summary and the script. NewSnapshot and
 * SnapshotList take and delete snapshots through callbacks, and a deleted one is also cleared from
 * the two choices.
 */
const NOT_COMPARED =
  'Not compared: keys, indexes, defaults, other constraints, triggers, functions, rights and the text of views.'
/**
 * Shares the choices with the snapshot ids, so no snapshot may have this value as its id.
 */
const LIVE = '__live__'

interface SchemaDiffDialogProps {
  open: boolean
  onOpenChange: (open: boolean) => void
}

export function SchemaDiffDialog({ open, onOpenChange }: SchemaDiffDialogProps) {
  // A session that holds a schema counts as connected. The live source and the taking of snapshots
  // both depend on it.
  const isLive = useSession((session) => session.schema !== null)
  const connection = useActiveConnectionLabel()
  const labelOf = useConnectionLabel()
  const snapshots = useSnapshots(open)
  const [fromId, setFromId] = useState(LIVE)
  const [toId, setToId] = useState('')
  // Null stands for every reason why there is no schema yet: not connected, still loading, failed
  // or not chosen. Migration treats them alike, and isReading and unread tell them apart for the
  // user.
  const schemaOf = (id: string) => {
    const copy = snapshots.copies.get(id)
    if (id === LIVE) return isLive ? snapshots.live : null
    return copy?.state === 'read' ? copy.schema : null
  }
  // The live schema counts as being read only until a problem is reported. Without that test a
  // failed read would show 'Reading the schema…' for good.
  const isReading = (id: string) =>
    id === LIVE
      ? isLive && snapshots.live === null && snapshots.problem === null
      : snapshots.copies.get(id)?.state === 'loading'
  // The same snapshot may be chosen on both sides. The Set leaves one notice for it, which also
  // keeps the React keys of the notices unique.
  const unread = [...new Set([fromId, toId])].flatMap((id) => {
    const copy = snapshots.copies.get(id)
    return copy?.state === 'failed' ? [{ id, problem: copy.problem }] : []
  })

  const liveName = isLive ? (connection ?? 'current connection') : '(not connected)'
  // The live source stays in the list without a connection, so that the 'From' field can still
  // show its value; the label then says '(not connected)'.
  const sources = [
    { value: LIVE, label: `Live · ${liveName}` },
    ...snapshots.list.map((snapshot) => ({
      value: snapshot.id,
      label: `${snapshot.name} · ${labelOf({ name: snapshot.connectionName })} · ${takenAt(snapshot)}`,
    })),
  ]

  // A chosen id may have no entry in the list, so the notice needs a name to fall back on.
  const nameOf = (id: string) =>
    snapshots.list.find((snapshot) => snapshot.id === id)?.name ?? 'The snapshot'

  // Reading starts with the choice itself, not in an effect. Both fields use this and differ only
  // in the setter they pass.
  function choose(id: string, setId: (id: string) => void): void {
    setId(id)
    if (id === LIVE) snapshots.readLive()
    else snapshots.load(id)
  }

  // A snapshot that was not removed stays chosen. The setters take functions because the user may
  // pick another source during the wait: only a side that still shows the removed id is reset, the
  // old one to the live schema and the new one to no choice.
  async function remove(id: string): Promise<void> {
    if (!(await snapshots.remove(id))) return
    setFromId((chosen) => (chosen === id ? LIVE : chosen))
    setToId((chosen) => (chosen === id ? '' : chosen))
  }

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        isChanged={false}
        className="flex h-[min(760px,100%-48px)] max-w-224 flex-col gap-3 overflow-hidden"
      >
        <DialogHeader>
          <DialogTitle>Schema diff</DialogTitle>
          <DialogDescription>
            Compare two schema snapshots (or a snapshot and the live schema) and generate a
            migration.
          </DialogDescription>
        </DialogHeader>
        <div className="flex gap-3">
          <ChoiceField
            label="From (old)"
            value={fromId}
            options={sources}
            onChange={(id) => choose(id, setFromId)}
          />
          <ChoiceField
            label="To (new)"
            value={toId}
            placeholder="Pick a snapshot…"
            options={sources}
            onChange={(id) => choose(id, setToId)}
          />
        </div>
        <NewSnapshot canTake={isLive} onTake={snapshots.take} />
        {snapshots.problem !== null && <FieldError>{snapshots.problem}</FieldError>}
        {snapshots.list.length > 0 && (
          <SnapshotList snapshots={snapshots.list} onDelete={(id) => void remove(id)} />
        )}
        {unread.map(({ id, problem }) => (
          <Notice
            key={id}
            tone="danger"
            action={
              <Button type="button" size="xs" onClick={() => snapshots.load(id)}>
                Try again
              </Button>
            }
          >
            <strong>{nameOf(id)} could not be read.</strong> {problem}
          </Notice>
        ))}
        <Migration
          from={schemaOf(fromId)}
          to={schemaOf(toId)}
          isReading={toId !== '' && (isReading(fromId) || isReading(toId))}
        />
        <DialogFooter>
          <Button type="button" onClick={() => onOpenChange(false)}>
            Close
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Gives the time in the user's own locale and time zone.
 */
function takenAt({ createdAt }: SchemaSnapshotMeta): string {
  return new Date(createdAt).toLocaleString()
}

/**
 * The form stays usable while a snapshot is being taken: further ones can be named and sent, and
 * they wait for their turn.
 */
function NewSnapshot({
  canTake,
  onTake,
}: {
  canTake: boolean
  onTake: (name: string) => Promise<boolean>
}) {
  const [name, setName] = useState('')
  // A count and not a flag, since several may be queued: with two sent, the end of the first
  // leaves 1 and the button still says 'Taking snapshot…'.
  const [waiting, setWaiting] = useState(0)
  // The end of the queue. It lives in a ref because a change to it has nothing to show and must be
  // seen at once by the next submit.
  const newest = useRef<Promise<unknown>>(Promise.resolve())
  const isBusy = waiting > 0
  // While one is being taken, the next needs a name: pressing again with an empty field does
  // nothing, but a typed 'before' is queued.
  const canSubmit = canTake && !(isBusy && name === '') // an impatient second press

  async function take(event: FormEvent): Promise<void> {
    event.preventDefault()
    if (!canSubmit) return
    setName('') // for the next one, which may be typed before this one is taken
    setWaiting((count) => count + 1)
    // Each snapshot starts when the one before it has settled, so they run one at a time and in
    // the order sent. The name is the one from this render, untouched by the clearing above.
    // onTake must report a failure as false, because a rejection would also stop those chained
    // behind it.
    const taken = newest.current.then(() => onTake(name))
    newest.current = taken
    // Gives the name back after a failure, so that it need not be typed again, unless the user has
    // begun another one in the meantime.
    if (!(await taken)) setName((next) => next || name)
    setWaiting((count) => count - 1)
  }

  return (
    <form onSubmit={(event) => void take(event)} className="flex items-center gap-2">
      <Camera className="text-fg-2" />
      <Input
        aria-label="Snapshot name"
        placeholder="Snapshot name (optional)"
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <Button
        className="h-6.5"
        disabled={!canSubmit}
        title={canTake ? undefined : 'Connect to a database first'}
      >
        {isBusy ? 'Taking snapshot…' : 'Take snapshot'}
      </Button>
    </form>
  )
}

function SnapshotList({
  snapshots,
  onDelete,
}: {
  snapshots: readonly SchemaSnapshotMeta[]
  onDelete: (id: string) => void
}) {
  const labelOf = useConnectionLabel()
  // The snapshot whose deletion awaits an answer, or null when no question is open. The whole
  // entry is kept because the question shows its name and its time.
  const [asked, setAsked] = useState<SchemaSnapshotMeta | null>(null)
  return (
    <>
      <ul
        aria-label="Snapshots"
        className="max-h-25 shrink-0 overflow-y-auto rounded-sm border border-line py-0.5"
      >
        {snapshots.map((snapshot) => (
          <li
            key={snapshot.id}
            className="group flex h-6 items-center gap-3 pr-0.5 pl-2.5 hover:bg-hover"
          >
            <span title={snapshot.name} className="min-w-0 flex-1 truncate">
              {snapshot.name}
            </span>
            <span className="max-w-1/3 truncate text-12 text-fg-2">
              {labelOf({ name: snapshot.connectionName })}
            </span>
            <span className="text-12 text-fg-2 tabular-nums">{takenAt(snapshot)}</span>
            <Button
              type="button"
              variant="ghost"
              size="icon-xs"
              aria-label="Delete snapshot"
              title="Delete snapshot"
              className="opacity-0 group-hover:opacity-100 focus-visible:opacity-100"
              onClick={() => setAsked(snapshot)}
            >
              <Trash2 />
            </Button>
          </li>
        ))}
      </ul>
      {asked && (
        <ConfirmDialog
          open
          title="Delete snapshot?"
          description={`${asked.name} of ${takenAt(asked)} cannot be taken again.`}
          confirmLabel="Delete snapshot"
          onOpenChange={() => setAsked(null)}
          onConfirm={() => onDelete(asked.id)}
        />
      )}
    </>
  )
}

/** Shows the script. */
function Migration({
  from,
  to,
  isReading,
}: {
  from: SchemaInfo | null
  to: SchemaInfo | null
  isReading: boolean
}) {
  // Summary and script come from one diff, so they cannot disagree. The work is done again only
  // when one of the two schema objects is replaced, not when the dialog renders for another
  // reason, such as a deletion being confirmed.
  const made = useMemo(() => {
    if (!from || !to) return null
    const diff = computeDiff(from, to)
    return { summary: diffSummary(diff), script: buildMigration(diff, from, to) }
  }, [from, to])
  const [isCopied, copy] = useCopied(() => navigator.clipboard.writeText(made?.script ?? ''))
  return (
    <section
      aria-label="Migration"
      className="flex min-h-0 flex-1 flex-col overflow-hidden rounded-sm border border-line"
    >
      <Strip className="justify-between pl-3">
        <span className="truncate text-fg-2">
          {made?.summary ?? (isReading ? 'Reading the schema…' : 'Pick two sources to diff')}
        </span>
        {made && (
          <IconButton variant="plain" label="Copy migration" onClick={copy}>
            {isCopied ? <Check /> : <Copy />}
          </IconButton>
        )}
      </Strip>
      {made && (
        <p className="border-b border-line px-3 py-1.5 text-12/4.5 text-fg-2">
          Compared: which tables and views there are, and their columns by name, type and NOT NULL.
          <br />
          {NOT_COMPARED}
        </p>
      )}
      <div className="min-h-0 flex-1">
        <SqlCodeEditor
          readOnly
          isDocument
          hideOverviewRuler
          engine="postgres"
          ariaLabel="Migration script"
          value={made?.script ?? '-- (no diff)'}
        />
      </div>
    </section>
  )
}
