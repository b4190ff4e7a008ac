// Backups and restores with PostgreSQL's own programs. Only what the user picked in a file dialog is written
// or read.

import { basename } from 'node:path'
import { files } from '../../desktop/files/in-file-process'
import {
  BackupRequest,
  PickPathRequest,
  RestoreRequest,
  type AdminJobStart,
} from '../../shared/admin/admin-jobs'
import { parseToolMajor } from '../../shared/admin/tool-major'
import { BACKUP_NEEDS_SESSION } from '../../shared/connections/pooling'
import { ReadOnlyViolationError } from '../../shared/sql/assert-allowed-on-read-only'
import { settingsUnknownTo } from '../../shared/sql/settings-of-dumps'
import type { AppContext } from '../app-context'
import { backupFolder, backupFolderDisk, openBackupFile } from '../backup/backup-file'
import { detectTools, findTool, knowsRestrictions, type Tool } from '../backup/find-tools'
import type { RestoreScript } from '../backup/feed-script'
import { sessionEndpoint } from '../backup/session-endpoint'
import {
  archiveScriptArgs,
  dumpInvocation,
  restoreInvocation,
  type ToolEndpoint,
} from '../backup/tool-invocation'
import { cancelJob, startToolJob, type JobSetup } from '../backup/tool-jobs'
import type { RetainedSession } from '../session/database-session'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

/**
 * Every request here that starts a PostgreSQL program runs through startJob, which finds the
 * program, prepares the endpoint and ties the cleanup to the end of the job. The two variables
 * below are shared between requests: a path has to pass through pickPath before backup or restore
 * accepts it, and cancel reaches a restore that has no job id yet through its controller.
 */
export function adminHandlers(app: AppContext) {
  const { session, settings, shell, audit, push } = app
  // Holds canonical paths, so that the same file is recognized when it is named by another route,
  // such as through a link. Entries are never removed, so one choice serves several backups or
  // restores.
  const picked = new Set<string>() // for as long as the application runs
  let restoreBegins = new AbortController() // cancels a restore that has not started its program yet

  return {
    'ketrel:admin:tools': (_sender, folder) => {
      // A blank or missing folder falls back to the saved one. The settings screen can thus try
      // out a folder before it is saved.
      const isGiven = typeof folder === 'string' && folder.trim() !== ''
      return detectTools(isGiven ? folder : settings.read().pgBinDir)
    },

    'ketrel:admin:pickPath': async (_sender, sent) => {
      const { mode, title, defaultPath, filters } = validated(PickPathRequest, sent)
      const path =
        mode === 'save'
          ? await shell.dialogs.chooseSave({ title, suggestedPath: defaultPath ?? '', filters })
          : (
              await shell.dialogs.chooseOpen({
                title: title ?? (mode === 'open' ? 'Choose a file' : 'Choose a folder'),
                kind: mode === 'open' ? 'file' : 'folder',
                filters,
                startIn: defaultPath,
                mayCreateFolder: true,
              })
            )[0]
      // A canceled dialog ends here: chooseSave gives undefined, and the first element of an empty
      // list from chooseOpen is undefined too.
      if (path === undefined) return null
      // The canonical form is remembered, but the page gets the path as the user chose it.
      // assertPicked therefore has to resolve the path again before it looks it up.
      picked.add(await files.canonicalPath(path))
      return path
    },

    'ketrel:admin:backup': async (_sender, sent) => {
      const request = validated(BackupRequest, sent)
      const { format, outputPath } = request
      await assertPicked(outputPath)
      const source = await postgresSession()
      // Comes after the checks of path and connection, so that a refusal by either leaves no
      // output to clean up.
      const file =
        format === 'directory' ? backupFolder(outputPath) : await openBackupFile(outputPath)
      try {
        return await startJob(source, 'pg_dump', (endpoint) => ({
          invocation: dumpInvocation(request, endpoint, file.writeTo),
          // Only exit code 0 keeps the output, and what keep returns is merged into the end of the
          // job. Any other end discards it, so a dump that broke off halfway is not left looking
          // like a finished backup.
          async finish(end) {
            if (end.exitCode === 0) return { ...end, ...(await file.keep()) }
            await file.discard()
            return end
          },
        }))
      } catch (error) {
        // Covers a start that failed, for instance because pg_dump was not found. The page then
        // gets no job, so the output has to be discarded here rather than in finish.
        await file.discard()
        throw error
      }
    },

    'ketrel:admin:restore': async (_sender, sent) => {
      const request = validated(RestoreRequest, sent)
      const { filePath, kind, database } = request
      await assertPicked(filePath)
      // Each restore needs a fresh controller, because an aborted signal stays aborted and would
      // end the next restore at once.
      restoreBegins = new AbortController()
      const { signal } = restoreBegins
      // Waits for a connect in progress, so the read-only check below sees the connection that
      // results. The value is kept for the audit entry, which is written only when the program has
      // ended, perhaps after the user has moved on.
      const origin = await session.origin()
      if (session.isReadOnly) throw new ReadOnlyViolationError('restoring a backup')
      const target = await postgresSession()
      const backup = await files.stat(filePath)
      if (kind === 'plain' && backup.isFolder) {
        throw new Error('Choose a file, not a folder, for a plain SQL restore.')
      }
      // Devices and pipes may never end.
      if (!backup.isFile && !backup.isFolder) {
        throw new Error('Choose a file that holds a backup, not a device or a pipe.')
      }
      if (backup.isFolder) await backupFolderDisk.assertOwnFiles(filePath)
      // The tool asked about is the one that fits the kind of backup, even if an archive ends up
      // running through psql below.
      const unknownSettings = await settingsMissedBy(
        target,
        kind === 'plain' ? 'psql' : 'pg_restore',
      )
      // pg_restore ends a single transaction at the first setting that the server lacks.
      const isScript = kind === 'plain' || (request.singleTransaction && unknownSettings.length > 0)
      const script = isScript ? await scriptOf(request, unknownSettings, signal) : undefined
      // A long script takes a while to read, and must not end up on another server.
      if (session.retainedSession?.config !== target.config) {
        throw new Error('The connection was changed meanwhile. Nothing was restored.')
      }

      const ts = Date.now()
      // This text is only for the audit log and is never run. Restoring /tmp/shop.dump into shop
      // is logged as "RESTORE shop.dump INTO shop", without the folder.
      const sql = `RESTORE ${basename(filePath)} INTO ${database}`
      const tool = script ? 'psql' : 'pg_restore'
      return startJob(target, tool, (endpoint) => {
        // startJob calls this function after it has awaited the program and the endpoint. A cancel
        // during those waits is caught here, the last step before the program starts, and the
        // throw lets startJob remove the TLS files.
        signal.throwIfAborted()
        return {
          invocation: restoreInvocation(request, endpoint, tool),
          ...(script ? { script } : { unknownSettings }),
          // Runs for failed restores too, so these are logged with their message. A null message
          // becomes undefined, which stands for no error.
          finish(end) {
            const outcome = { error: end.message ?? undefined, durationMs: Date.now() - ts, ts }
            audit.recordAuditStatements(origin, [{ sql, source: 'import', ...outcome }])
            return end
          },
        }
      })
    },

    'ketrel:admin:cancel': (_sender, jobId) => {
      // Without a job id there is no program to stop, so the signal is aborted instead. That ends
      // the reading of a script or the start of the job, whichever is under way.
      if (typeof jobId === 'string') cancelJob(jobId)
      else restoreBegins.abort(new Error('Canceled. Nothing was restored.'))
    },
  } satisfies Handlers

  // Resolves the path anew on each call and compares the result with the remembered ones. A link
  // that has since been pointed at another file no longer matches.
  async function assertPicked(path: string): Promise<void> {
    if (picked.has(await files.canonicalPath(path))) return
    throw new Error('Choose the file with the file picker first.')
  }

  // Returns the session to work on, or throws when it is not Postgres or its pooling is by
  // transaction. Callers keep the returned object, so that later steps use this connection even if
  // the user switches.
  async function postgresSession(): Promise<RetainedSession> {
    await session.origin() // waits for a connect in progress
    const retained = session.retainedSession
    if (retained?.engine !== 'postgres') throw new Error('Connect to a Postgres database first.')
    // pg_dump and pg_restore empty the search path of their session, which a pooler would then lend to others.
    if (retained.pooling === 'transaction') throw new Error(BACKUP_NEEDS_SESSION)
    return retained
  }

  /** The settings that the server lacks and that a dump may hold, or that this pg_restore sets by itself. */
  async function settingsMissedBy(
    { serverVersion }: RetainedSession,
    tool: 'psql' | 'pg_restore',
  ): Promise<string[]> {
    const unknown = settingsUnknownTo(parseToolMajor(serverVersion))
    if (tool === 'psql' || unknown.length === 0) return unknown
    const tools = await detectTools(settings.read().pgBinDir)
    const itself = settingsUnknownTo(tools.find((found) => found.tool === tool)?.major ?? null)
    // If the server lacks settings A and B, and this pg_restore is itself too old to know B, only
    // A is left: a program cannot set by itself what it does not know.
    return unknown.filter((setting) => !itself.includes(setting))
  }

  /**
   * Checks a script by the rules of the installed psql. Fails when the script may not run. An archive is written as
   * one by pg_restore.
   */
  async function scriptOf(
    request: RestoreRequest,
    unknownSettings: readonly string[],
    signal: AbortSignal,
  ): Promise<RestoreScript> {
    const { kind, filePath, singleTransaction } = request
    // A plain file is read directly and unpacked when its name ends in .gz in any case, such as
    // shop.SQL.GZ. For an archive the source is the output of pg_restore, so that program has to
    // be installed as well as psql.
    const source =
      kind === 'plain'
        ? { path: filePath, gunzip: /\.gz$/i.test(filePath) }
        : { program: await programOf('pg_restore'), args: archiveScriptArgs(request) }
    const isRestricted = await knowsRestrictions(await programOf('psql'))
    const options = { isRestricted, singleTransaction }
    const rewritten = await app.scanScript(source, { ...options, unknownSettings }, signal)
    // The scan and the job get the same source and options. If they differed, the result of the
    // scan would not fit the script that is fed to psql.
    return { source, ...options, rewritten }
  }

  async function programOf(tool: Tool): Promise<string> {
    const program = await findTool(tool, settings.read().pgBinDir)
    if (program === undefined) throw new Error(missingTool(tool))
    return program
  }

  // Starts the program and returns the id of its job with the command to display. The program is
  // looked up first, so a missing tool fails before any TLS files exist. From then on, those files
  // are removed either when the job ends or when the start fails.
  async function startJob(
    retained: RetainedSession,
    tool: Tool,
    prepare: (endpoint: ToolEndpoint) => Pick<JobSetup, 'invocation' | 'script' | 'finish'>,
  ): Promise<AdminJobStart> {
    const program = await programOf(tool)
    const endpoint = await sessionEndpoint(app, retained)
    const { remove: removeTlsFiles } = endpoint.tlsFiles
    try {
      // The caller's finish is taken out of the rest, because the job must get the wrapper below
      // in its place.
      const { finish, ...prepared } = prepare(endpoint)
      const jobId = startToolJob({
        ...prepared,
        program,
        emit: (event) => push('ketrel:admin:jobEvent', event),
        finish(end) {
          // Goes first, so that the files are gone even if the caller's finish fails.
          removeTlsFiles()
          return finish(end)
        },
      })
      return { jobId, command: prepared.invocation.display }
    } catch (error) {
      removeTlsFiles()
      throw error
    }
  }
}

function missingTool(tool: Tool): string {
  return (
    `${tool} was not found. Install the PostgreSQL client tools or set their folder in ` +
    'Settings → Advanced.'
  )
}
