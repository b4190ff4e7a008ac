// Writes a database of the connected server to a file, with pg_dump.

import { useState } from 'react'
import type { BackupRequest } from '../../../shared/admin/admin-jobs'
import type { ConnectionConfig } from '../../../shared/connections/connection-config'
import { ipc } from '../../base/ipc'
import { ownLocksOnReadsRefusal } from '../../store/safe-mode/own-locks-refusal'
import { useSession } from '../../store/use-session'
import { Button } from '../../ui/button'
import { CheckLine } from '../../ui/check-line'
import { Input } from '../../ui/input'
import { Segmented } from '../../ui/segmented'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/select'
import { databaseKey } from '../database-key'
import { isBusy, useAdminJob, type JobEnd } from './admin-job'
import { backupEnding, backupName } from './backup-name'
import { BackupObjects, isObjectMissing, useBackupObjects } from './backup-objects'
import { DatabaseSelect } from './database-select'
import { Choices, ControlsRow } from './controls-row'
import { FormBody, FormFooter, JobDialog, type JobDialogProps } from './job-dialog'
import { JobLog } from './job-log'
import { ParallelJobs, readJobs } from './parallel-jobs'
import { backupSize } from './backup-size'
import { useToolCheck } from './tool-check'
import { ToolStatus } from './tool-status'
import { useDatabases } from './use-databases'

/** Kept from one backup to the next. */
interface Options extends Pick<
  BackupRequest,
  'format' | 'scope' | 'noOwner' | 'noPrivileges' | 'gzip'
> {
  /**
   * The text of the field as typed; readJobs turns it into the request value, and only for the
   * directory format.
   */
  readonly jobs: string
}

const FORMATS: readonly { value: Options['format']; label: string }[] = [
  { value: 'custom', label: 'Custom (.dump)' },
  { value: 'plain', label: 'Plain SQL' },
  { value: 'directory', label: 'Directory' },
  { value: 'tar', label: 'Tar' },
]

/**
 * Holds the options and the job follower outside the form. The form is keyed by database, so
 * another key mounts a new one with an empty path and no picked objects, while the options and a
 * running job live on here.
 */
export function BackupDialog(dialog: JobDialogProps) {
  // describeEnd is a function of the module and so stays the same between renders. One created
  // inline would make useAdminJob unsubscribe and subscribe again at every render while the dialog
  // is closed.
  const follower = useAdminJob(dialog.open, describeEnd)
  const [options, setOptions] = useState<Options>({
    format: 'custom',
    scope: 'all',
    jobs: '1',
    noOwner: false,
    noPrivileges: false,
    gzip: false,
  })
  // Merges into the options of this render. Two changes made by one event must therefore go into
  // one call, or the second would undo the first.
  const change = (changed: Partial<Options>) => setOptions({ ...options, ...changed })
  return (
    <JobDialog
      {...dialog}
      isBusy={isBusy(follower.job)}
      title="Back up database"
      description="Runs pg_dump against the connected server."
    >
      {(connection) => (
        <BackupForm
          key={databaseKey(connection)}
          connection={connection}
          follower={follower}
          options={options}
          change={change}
          onClose={() => dialog.onOpenChange(false)}
        />
      )}
    </JobDialog>
  )
}

/**
 * Collects the choices for one backup and shows its progress. The tool check, the database, the
 * objects and the path decide whether it can run; backUp then passes a request to the follower,
 * whose job and log come back as props.
 */
function BackupForm({
  connection,
  follower: { job, log, isCancelling, start, cancel },
  options,
  change,
  onClose,
}: {
  connection: ConnectionConfig | null
  follower: ReturnType<typeof useAdminJob>
  options: Options
  change: (changed: Partial<Options>) => void
  onClose: () => void
}) {
  const tool = useToolCheck('pg_dump')
  const databases = useDatabases(connection)
  const [chosen, setDatabase] = useState<string>()
  // Until the user picks a database, the value follows the connected one.
  const database = chosen ?? databases.connected
  // Picked schemas and tables and the lock check below apply only to the connected database,
  // because the lists come from the schema of the session.
  const isConnected = database === databases.connected
  const objects = useBackupObjects()
  const [outputPath, setOutputPath] = useState('')
  // Includes the starting state, so the cancel button replaces Back up right after the click,
  // before pg_dump has begun.
  const isRunning = isBusy(job)
  const { format, scope, noPrivileges } = options
  const isPlain = format === 'plain'
  const noOwner = isPlain && options.noOwner // an archive always holds the owners
  // The ticked box is remembered but has no effect on other formats: plain with gzip, then tar,
  // gives false here, and going back to plain gives true again.
  const gzip = isPlain && options.gzip

  // Only a version level of error blocks the backup; other levels let it through. Missing objects
  // count just for the connected database, as another one is always backed up whole.
  const canRun =
    !!tool.info?.path &&
    tool.version.level !== 'error' &&
    database !== '' &&
    outputPath !== '' &&
    !(isConnected && isObjectMissing(objects))

  async function browse() {
    // For plain with gzip this is "sql.gz": the filter is named so, but its extension is just
    // "gz", the part after the last dot. A directory has no ending, so it gets the folder title
    // and no filter. A path chosen earlier is offered again; otherwise a database called "my db"
    // gives "my_db.sql.gz".
    const ending = backupEnding({ format, gzip })
    const path = await ipc.admin.pickPath({
      mode: 'save',
      title: ending ? 'Save backup as' : 'Backup folder (created by pg_dump)',
      defaultPath: outputPath || backupName(database, { format, gzip }),
      ...(ending && { filters: [{ name: ending, extensions: [ending.split('.').at(-1)!] }] }),
    })
    // Null means that no path was picked, and the earlier one stays.
    if (path !== null) setOutputPath(path)
  }

  function backUp() {
    // Uses the narrowed noOwner and gzip and not the raw options, so a box ticked for plain SQL is
    // not sent with an archive. Jobs are added only for a directory, the one format that pg_dump
    // can write in parallel.
    const request = {
      database,
      format,
      scope,
      noOwner,
      noPrivileges,
      gzip,
      outputPath,
      ...(format === 'directory' && { jobs: readJobs(options.jobs) }),
    }
    // The checks run inside the request and not before start, so the follower is already busy
    // while they wait. Whatever they throw ends as a refused job with its message, and no backup
    // is requested.
    void start(async () => {
      // Returns the text of a refusal, or undefined when the backup may go on.
      const held = isConnected ? await ownLocksOnReadsRefusal(useSession.getState()) : undefined
      if (held !== undefined) throw new Error(held)
      // For another database both lists are empty, which means everything, even if schemas or
      // tables were picked while the connected one was selected.
      const chosen = isConnected ? await objects.request() : { schemas: [], tables: [] }
      return ipc.admin.backup({ ...request, ...chosen })
    })
  }

  return (
    <>
      <FormBody>
        <ControlsRow label="Tool">
          <ToolStatus {...tool} />
        </ControlsRow>
        <ControlsRow label="Database">
          <DatabaseSelect
            names={databases.names}
            value={database}
            onChange={setDatabase}
            disabled={isRunning}
          />
        </ControlsRow>
        <BackupObjects objects={objects} isConnected={isConnected} />
        <ControlsRow label="Format">
          <Select
            value={format}
            disabled={isRunning}
            onValueChange={(value) => change({ format: value as Options['format'] })}
          >
            <SelectTrigger aria-label="Format">
              <SelectValue />
            </SelectTrigger>
            <SelectContent>
              {FORMATS.map(({ value, label }) => (
                <SelectItem key={value} value={value}>
                  {label}
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        </ControlsRow>
        <ControlsRow label="Contents">
          <Segmented
            variant="track"
            ariaLabel="Contents"
            className="self-start"
            value={scope}
            onChange={(value) => change({ scope: value })}
            options={[
              { value: 'all', label: 'Schema and data' },
              { value: 'schemaOnly', label: 'Schema only' },
              { value: 'dataOnly', label: 'Data only' },
            ]}
          />
        </ControlsRow>
        <ControlsRow label="Options">
          <Choices>
            <CheckLine
              label={
                isPlain
                  ? 'No owner (skip ownership commands)'
                  : 'No owner: choose it when you restore'
              }
              disabled={!isPlain}
              checked={options.noOwner}
              onChange={(value) => change({ noOwner: value })}
            />
            <CheckLine
              label="No privileges (skip GRANT / REVOKE)"
              checked={noPrivileges}
              onChange={(value) => change({ noPrivileges: value })}
            />
            <CheckLine
              label="Compress with gzip"
              disabled={!isPlain}
              checked={options.gzip}
              onChange={(value) => change({ gzip: value })}
            />
            {format === 'directory' && (
              <ParallelJobs value={options.jobs} onChange={(jobs) => change({ jobs })} />
            )}
          </Choices>
        </ControlsRow>
        <ControlsRow label="Save to">
          <div className="flex items-center gap-2">
            <Input
              readOnly
              aria-label="Output path"
              placeholder="Choose where to save…"
              title={outputPath}
              value={outputPath}
              className="font-mono placeholder:font-sans"
            />
            <Button type="button" disabled={isRunning} onClick={() => void browse()}>
              Browse…
            </Button>
          </div>
        </ControlsRow>
        <JobLog job={job} log={log} describeEnd={describeEnd} />
      </FormBody>
      <FormFooter>
        {isRunning ? (
          <Button type="button" disabled={isCancelling} onClick={cancel}>
            Cancel backup
          </Button>
        ) : (
          <>
            <Button type="button" onClick={onClose}>
              Close
            </Button>
            <Button type="button" variant="primary" disabled={!canRun} onClick={backUp}>
              Back up
            </Button>
          </>
        )}
      </FormFooter>
    </>
  )
}

/**
 * Serves the log and the notice shown while the dialog is closed. A refused job arrives there
 * without a message and so reads "Backup failed.", with the reason as detail. The size is left out
 * only when it is undefined, so a size of 0 is still shown.
 */
function describeEnd({ ok, message, bytes }: JobEnd): string {
  if (!ok) return message ?? 'Backup failed.'
  return bytes === undefined ? 'Backup finished.' : `Backup finished (${backupSize(bytes)}).`
}
