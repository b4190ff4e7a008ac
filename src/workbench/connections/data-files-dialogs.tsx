// What the user is told and asked when data files are opened. Mounted once for the whole window.

import { useState } from 'react'
import { baseName } from '../../shared/data-files/data-file-kind'
import { connectionAddress } from './connection-address'
import { connectionLabel, useActiveConnectionLabel } from '../store/presentation/connection-label'
import { usePresenting } from '../store/presentation/use-presenting'
import { useSession } from '../store/use-session'
import { Button } from '../ui/button'
import { Checkbox } from '../ui/checkbox'
import { ConfirmDialog } from '../ui/confirm-dialog'
import { SQL_STAYS } from './sql-stays'
import { useShownFailure } from './use-shown-failure'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../ui/dialog'
import {
  confirmPendingFiles,
  reopenWithAttachments,
  sqlLeftBy,
  useDataFiles,
} from '../store/data-files/use-data-files'

/**
 * Each dialog reads its own field of the `useDataFiles` store and opens when that field is set, so
 * nothing passes through props here. Code anywhere in the window opens one by writing the store.
 */
export function DataFilesDialogs() {
  return (
    <>
      <NoticeDialog />
      <FilesConfirm />
      <DownloadConfirm />
      <AttachDialog />
    </>
  )
}

function NoticeDialog() {
  const notice = useDataFiles((state) => state.notice)
  const shown = useShownFailure()
  // Clearing the notice is what closes the dialog, whether by OK or by dismissing it. The open
  // flag that the dialog passes is ignored, since only a close can come from here.
  const close = () => useDataFiles.setState({ notice: null })
  return (
    <Dialog open={notice !== null} onOpenChange={close}>
      <DialogContent className="max-w-110">
        <DialogHeader>
          <DialogTitle>{notice?.title}</DialogTitle>
          <DialogDescription>
            DuckDB opens CSV, TSV, Parquet, JSON, NDJSON and Excel (.xlsx) files, and .duckdb
            databases.
          </DialogDescription>
        </DialogHeader>
        <ul className="flex list-disc flex-col gap-1 pl-4 text-13 wrap-anywhere">
          {notice?.lines.map((line, index) => (
            <li key={index}>{shown.text(line)}</li>
          ))}
        </ul>
        <DialogFooter>
          <Button type="button" variant="primary" data-autofocus onClick={close}>
            OK
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Keeps the question short when many files are opened: ten files give eight names and "and 2
 * more", eight files give the names alone.
 */
const MOST_NAMED = 8

function FilesConfirm() {
  const pending = useDataFiles((state) => state.pendingFiles)
  // `||` rather than `??`, so that an empty label falls back to the general phrase as well.
  const connection = useActiveConnectionLabel() || 'the current connection'
  const names = pending?.files.slice(0, MOST_NAMED).map(baseName).join(', ')
  // Zero or negative when no name is left out, for example -5 for three files, which is why the
  // text tests for more than zero.
  const more = (pending?.files.length ?? 0) - MOST_NAMED
  // The null test has to come first, because `sqlLeftBy` is given the files of the pending
  // request.
  const keepsSql = pending !== null && sqlLeftBy(pending.files).length > 0
  return (
    <ConfirmDialog
      open={pending !== null}
      onOpenChange={() => useDataFiles.setState({ pendingFiles: null })}
      title="Open these files in DuckDB?"
      description={
        `${names}${more > 0 ? ` and ${more} more` : ''} will open in a new DuckDB session and disconnect ${connection}.` +
        (keepsSql ? ` ${SQL_STAYS}` : '')
      }
      confirmLabel="Open"
      variant="primary"
      onConfirm={() => void confirmPendingFiles()}
    />
  )
}

/**
 * The question in the store brings its own `answer` callback. Dismissing the dialog counts as a
 * refusal, so whoever asked gets an answer of false and is not left waiting.
 */
function DownloadConfirm() {
  const question = useDataFiles((state) => state.download)
  return (
    <ConfirmDialog
      open={question !== null}
      onOpenChange={() => question?.answer(false)}
      title="Download a DuckDB extension?"
      description={question?.text}
      confirmLabel="Download"
      variant="primary"
      onConfirm={() => question?.answer(true)}
    />
  )
}

function AttachDialog() {
  const isOpen = useDataFiles((state) => state.attachOpen)
  // Its id is the key of the form below. Another session therefore mounts a new form, whose ticks
  // start from that session's attachments; without the key, the ticks of the previous session
  // would stay.
  const session = useSession((state) => state.activeConfig)
  return (
    <Dialog open={isOpen} onOpenChange={closeAttach}>
      <DialogContent className="flex flex-col overflow-hidden">
        <DialogHeader>
          <DialogTitle>Attach a Postgres connection</DialogTitle>
          <DialogDescription>
            Attached read-only, so you can join your files with live tables. The session reopens
            with the same files; queries run in DuckDB, nothing is written to Postgres.
          </DialogDescription>
        </DialogHeader>
        <AttachForm
          key={session?.id}
          attached={session?.duckdb?.attachConnectionIds ?? NONE_ATTACHED}
        />
      </DialogContent>
    </Dialog>
  )
}

/**
 * One shared empty list for sessions without attachments. It can stand below its use because it is
 * read only when the dialog renders, after the module has been evaluated.
 */
const NONE_ATTACHED: readonly string[] = []
const closeAttach = () => useDataFiles.setState({ attachOpen: false })

/**
 * The ticks are a draft that lives in this form. Cancel only closes the dialog and leaves the
 * session as it is; the full list of ticked ids is handed over when the user chooses to reopen.
 */
function AttachForm({ attached }: { attached: readonly string[] }) {
  const saved = useSession((session) => session.savedConnections)
  const presenting = usePresenting()
  const candidates = saved.filter(({ engine }) => engine === 'postgres')
  // `attached` is just the starting value: a later change of the prop does not reach the ticks
  // while the form stays mounted.
  const [ticked, setTicked] = useState(attached)
  // Builds a new array, since React would not see a change made in place. From ['a', 'b'],
  // toggling 'a' gives ['b'], and toggling it again gives ['b', 'a'].
  const toggle = (id: string) =>
    setTicked(ticked.includes(id) ? ticked.filter((other) => other !== id) : [...ticked, id])
  return (
    <>
      {candidates.length === 0 && (
        <p className="text-13 text-fg-2">No saved Postgres connections yet.</p>
      )}
      <div className="-mx-2 min-h-0 overflow-y-auto">
        {candidates.map((candidate) => (
          <label
            key={candidate.id}
            className="flex items-center gap-2.5 rounded-sm px-2 py-1.5 hover:bg-hover"
          >
            <Checkbox
              checked={ticked.includes(candidate.id)}
              onCheckedChange={() => toggle(candidate.id)}
            />
            <span className="max-w-3/5 shrink-0 truncate">
              {connectionLabel(presenting, candidate)}
            </span>
            <span className="ml-auto min-w-0 truncate font-mono text-12 text-fg-2">
              {connectionAddress(candidate, presenting)}
            </span>
          </label>
        ))}
      </div>
      <DialogFooter>
        <Button type="button" onClick={closeAttach}>
          Cancel
        </Button>
        <Button type="button" variant="primary" onClick={() => void reopenWithAttachments(ticked)}>
          Reopen with {ticked.length} attached
        </Button>
      </DialogFooter>
    </>
  )
}
