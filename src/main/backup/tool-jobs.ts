// The running backups and restores. Each is one program, whose output the page follows until a last event
// says how it ended. `cancelAllJobs` is for the application's own end.

import type { ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { startProgram } from '../../desktop/files/start-program'
import { endProcess } from '../../desktop/system/end-process'
import type { AdminJobEvent } from '../../shared/admin/admin-jobs'
import { errorText } from '../../shared/errors/error-text'
import { logger } from '../log/logger'
import { feedScript, type RestoreScript } from './feed-script'
import type { Tool } from './find-tools'
import { takeLines } from './take-lines'
import { toolEnvironment } from './tool-environment'
import type { ToolInvocation } from './tool-invocation'
import { watchRestoreErrors } from './watch-restore-errors'

export type JobEnd = Omit<Extract<AdminJobEvent, { type: 'done' }>, 'jobId' | 'type'>

export interface JobSetup {
  readonly program: string
  readonly invocation: ToolInvocation
  readonly script?: RestoreScript // for the program's standard input
  readonly unknownSettings?: readonly string[] // which pg_restore sets, though the server lacks them
  readonly emit: (event: AdminJobEvent) => void
  /** Runs before the page hears of the end, and may still change it. */
  readonly finish: (end: JobEnd) => JobEnd | Promise<JobEnd>
}

interface Job {
  readonly child: ChildProcess
  readonly ended: Promise<void>
  isCancelled: boolean
}

const KILL_AFTER_MS = 5_000

const PSQL_LOST_CONNECTION = 2 // or never had one
const NEVER_CONNECTED = /^psql: / // once connected, psql names the line of the script
const MAY_BE_DONE =
  ' The connection to the server failed. The server may still finish what it was running, even a COMMIT: ' +
  'look at the database before you restore again.'

const jobs = new Map<string, Job>()

export const anyJobRunning = (): boolean => jobs.size > 0

/** Returns the job's id. Also a program that cannot be started is reported by the last event. */
export function startToolJob(setup: JobSetup): string {
  const { program, invocation, script, unknownSettings = [], emit, finish } = setup
  const { tool, args, variables, display } = invocation
  const jobId = randomUUID()
  const child = startProgram(program, args, {
    env: toolEnvironment(variables),
    stdio: [script ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  logger.info('[ketrel] started', display)

  const log = (text: string) => emit({ jobId, type: 'log', text })
  let unread: string | undefined // why the script could not be read
  if (script) void feedScript(child, script, log).then((reason) => (unread = reason))
  let hasConnected = true
  const errors = watchRestoreErrors(unknownSettings)
  const flushes = [child.stdout!, child.stderr!].map((stream) => {
    return followOutput(stream, (lines) => {
      if (lines.some((line) => NEVER_CONNECTED.test(line))) hasConnected = false
      errors.read(lines)
      if (lines.length > 0) log(lines.join('\n'))
    })
  })

  const outcome = new Promise<JobEnd>((resolve) => {
    child.once('error', (error) => resolve({ ...failed(errorText(error)), exitCode: null }))
    child.once('close', (exitCode, signal) => {
      const ending = exitCode === null ? `was ended by ${signal}` : `exited with code ${exitCode}`
      if (job.isCancelled) {
        resolve({ ...failed(cancelled(tool, exitCode, signal)), canceled: true, exitCode })
      } else if (unread !== undefined) resolve({ ...failed(unread), exitCode })
      else if (exitCode === 1 && errors.areHarmless()) {
        log(`This server does not know ${unknownSettings.join(' and ')}. All else was restored.`)
        resolve({ ok: true, canceled: false, message: null, exitCode: 0 })
      } else if (exitCode !== 0) {
        const wasCut = tool === 'psql' && exitCode === PSQL_LOST_CONNECTION && hasConnected
        resolve({ ...failed(`${tool} ${ending}.${wasCut ? MAY_BE_DONE : ''}`), exitCode })
      } else resolve({ ok: true, canceled: false, message: null, exitCode })
    })
  })
  const ended = outcome.then(async (end) => {
    for (const flush of flushes) flush()
    const finished = await finishSafely(finish, end)
    jobs.delete(jobId)
    emit({ jobId, type: 'done', ...finished })
  })
  const job: Job = { child, ended, isCancelled: false }
  jobs.set(jobId, job)
  return jobId
}

function cancelled(tool: Tool, exitCode: number | null, signal: NodeJS.Signals | null): string {
  if (exitCode === 0) return `Canceled too late: ${tool} had finished.`
  // A program that was killed could not stop its statement on the server. On Windows every signal kills.
  const wasCut = signal === 'SIGKILL' || (signal !== null && process.platform === 'win32')
  return wasCut && tool !== 'pg_dump'
    ? 'Canceled. The server may still finish the statement that it was running.'
    : 'Canceled.'
}

function failed(message: string) {
  return { ok: false, canceled: false, message }
}

async function finishSafely(finish: JobSetup['finish'], end: JobEnd): Promise<JobEnd> {
  try {
    return await finish(end)
  } catch (error) {
    return { ...end, ...failed(errorText(error)) }
  }
}

/**
 * Hands on the lines of a program's output. The function that it returns hands on the last
 * one, which may lack its line feed.
 */
function followOutput(
  stream: NodeJS.ReadableStream,
  tell: (lines: readonly string[]) => void,
): () => void {
  let pending = ''
  stream.setEncoding('utf8')
  stream.on('data', (chunk: string) => {
    const { lines, rest } = takeLines(pending, chunk)
    pending = rest
    tell(lines)
  })
  return () => {
    if (pending.trim() !== '') tell([pending])
  }
}

/** Asks the program to end; the job's last event says that it did. Nothing happens for an unknown id. */
export function cancelJob(jobId: string): void {
  const job = jobs.get(jobId)
  if (!job) return
  job.isCancelled = true
  // At SIGTERM psql would only end itself, and the server go on and commit.
  job.child.kill('SIGINT')
  setTimeout(() => jobs.has(jobId) && endProcess(job.child, 'SIGKILL'), KILL_AFTER_MS).unref()
}

/** Cancels all jobs. Resolves when they have ended, or after a time limit. */
export async function cancelAllJobs(): Promise<void> {
  const running = [...jobs]
  for (const [jobId] of running) cancelJob(jobId)
  const allEnded = Promise.all(running.map(([, { ended }]) => ended))
  await Promise.race([allEnded, pause(KILL_AFTER_MS + 1_000, undefined, { ref: false })])
}
