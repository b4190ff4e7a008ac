/*
 * Lets the user check and repair a migration on a copy of the SQL tab's text. The copy lives in
 * Checker: the editor writes to it, Outcome checks it, and a chosen fix comes back as a new text
 * through the same setter. No tab changes until a button in the footer hands the copy over and
 * closes the dialog. Whether the copy differs from its source is reported up to the dialog, which
 * uses that to guard against losing edits.
 */
import { useEffect, useState } from 'react'
import { SqlCodeEditor } from '../sql-code-editor'
import { activeTab } from '../../store/tabs/patch-tab'
import { useSession } from '../../store/use-session'
import { useWorkbench } from '../../store/use-workbench'
import { Button } from '../../ui/button'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog'
import { EmptyState } from '../../ui/empty-state'
import { Loading } from '../../ui/loading'
import { useDiscardQuestion } from '../../ui/use-discard-question'
import { withFix } from './finding'
import { MigrationFindings } from './migration-findings'
import { LockList } from './lock-list'
import { countFindings } from './migration-check-panel'
import { UncheckedList } from './unchecked-list'
import { useMigrationCheck } from './use-migration-check'
import { useMigrationDialog } from '../../store/structure/use-migration-dialog'

/** Checks and repairs a whole script without running it. Mounted once for the window. */
export function MigrationCheckDialog() {
  const { open, close } = useMigrationDialog()
  const [isChanged, setChanged] = useState(false)
  // The flag lives up here rather than in Checker because the question is asked when the dialog
  // itself is told to close.
  const [askFirst, question] = useDiscardQuestion(isChanged && 'what you changed')
  return (
    <Dialog open={open} onOpenChange={() => askFirst(close)}>
      <DialogContent
        isChanged={isChanged}
        className="flex h-150 max-w-240 flex-col gap-0 overflow-hidden p-0"
      >
        <Checker onDone={close} onChangedChange={setChanged} />
        {question}
      </DialogContent>
    </Dialog>
  )
}

/** Mounted anew at each opening, with the text of the SQL tab that is open then. */
function Checker({
  onDone,
  onChangedChange,
}: {
  /**
   * Closes without the discard question, since by then the text has been handed to a tab.
   */
  onDone: () => void
  onChangedChange: (isChanged: boolean) => void
}) {
  // The initializer runs once per mount, so the source stays the tab that was open at the start
  // even if the session changes later. For a tab of another kind there is no source: the editor
  // starts empty and the update button is left out.
  const [source] = useState(() => {
    const tab = activeTab(useSession.getState())
    return tab?.kind === 'sql' ? { id: tab.id, title: tab.title, sql: tab.sql } : undefined
  })
  const [sql, setSql] = useState(source?.sql ?? '')
  // Compares texts instead of remembering that something was typed, so undoing every edit counts
  // as unchanged again.
  const isChanged = sql !== (source?.sql ?? '')
  useEffect(() => {
    onChangedChange(isChanged)
    // The parent stays mounted after closing. Without this reset its flag would remain true and
    // the next opening would begin as changed.
    return () => onChangedChange(false)
  }, [onChangedChange, isChanged])

  function putBack() {
    // Names the tab by its id, so the text goes back to where it was copied from.
    if (source) useSession.getState().setSql(sql, source.id)
    backToEditor()
  }

  function openInNewTab() {
    useSession.getState().openSqlInNewTab(sql, { title: 'Migration' })
    backToEditor()
  }

  /** Focuses the editor at once, so that what is typed while the dialog fades goes into the text. */
  function backToEditor() {
    onDone()
    useWorkbench.getState().showEditor()
  }

  return (
    <>
      <DialogHeader className="border-b border-line px-5 pt-5 pb-3.5">
        <DialogTitle>Check migration</DialogTitle>
        <DialogDescription>
          What the script would lock, rewrite or delete. Nothing is run.
        </DialogDescription>
      </DialogHeader>
      <div className="flex min-h-0 flex-1">
        <div className="min-w-0 flex-1 bg-background">
          <SqlCodeEditor
            value={sql}
            onChange={setSql}
            ariaLabel="Migration"
            placeholder="Paste the statements of a migration"
            hideOverviewRuler
            checksMigration
          />
        </div>
        <div className="w-95 shrink-0 overflow-y-auto border-l border-line p-4">
          <Outcome sql={sql} onChange={setSql} />
        </div>
      </div>
      <footer className="flex items-center justify-end gap-2 border-t border-line px-5 py-3">
        <Button type="button" onClick={openInNewTab} disabled={sql.trim() === ''}>
          Open in new tab
        </Button>
        {source && (
          <Button type="button" variant="primary" onClick={putBack} disabled={!isChanged}>
            Update {source.title}
          </Button>
        )}
      </footer>
    </>
  )
}

function Outcome({ sql, onChange }: { sql: string; onChange: (sql: string) => void }) {
  // Undefined means that no check takes place at all, which is different from a check that found
  // nothing.
  const running = useMigrationCheck(sql)
  if (!running) {
    return (
      <EmptyState
        title="The migration linter is off"
        hint="Turn it on in the settings, under Editor."
      />
    )
  }
  const { check, isCurrent } = running
  const { findings, locks, unchecked } = check
  // Findings of the previous text stay visible while a new check runs, so the list does not
  // flicker at each key. Only when there are none to keep does the loading text appear.
  if (!isCurrent && findings.length === 0) return <Loading>Checking…</Loading>
  // Unchecked statements count here too, since "Nothing found" would be a false promise for a
  // script that was only partly read.
  if (findings.length === 0 && locks.length === 0 && unchecked.length === 0) {
    return (
      <EmptyState
        {...(sql.trim() === ''
          ? { title: 'No migration yet', hint: 'Write or paste its statements.' }
          : {
              title: 'Nothing found',
              hint: 'These statements lock and change no table that is in use.',
            })}
      />
    )
  }
  // Fixes are offered only while the check is current, because a fix is applied to the present
  // text and one made for an earlier text could land in the wrong place. For the same reason as
  // above, the heading "No findings" is left out when statements remain unchecked.
  return (
    <div className="flex flex-col gap-4">
      <UncheckedList unchecked={unchecked} />
      <section className="flex flex-col gap-2">
        {(findings.length > 0 || unchecked.length === 0) && (
          <h3 className="text-12 font-semibold">{countFindings(findings) || 'No findings'}</h3>
        )}
        <MigrationFindings
          sql={sql}
          findings={findings}
          onFix={isCurrent ? (fix) => onChange(withFix(sql, fix)) : undefined}
        />
      </section>
      {locks.length > 0 && (
        <section className="flex flex-col gap-2">
          <h3 className="text-12 font-semibold">Locks</h3>
          <LockList locks={locks} />
        </section>
      )}
    </div>
  )
}
