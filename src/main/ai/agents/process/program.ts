// Runs one program of somebody else, without a shell. Its end is always reported, also when it leaves a process
// behind that holds its output open.

import type { ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { NOT_FOUND, NOT_RUNNABLE, startProgram } from '../../../../desktop/files/start-program'
import { endProcess } from '../../../../desktop/system/end-process'

export interface ProgramStart {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd?: string | undefined
  readonly env: NodeJS.ProcessEnv
  readonly onOutput: (bytes: Buffer) => void
  readonly onErrorOutput?: (bytes: Buffer) => void
  /** Whether processes that the program started may outlive it, as the key agent of a login shell does. */
  readonly sparesChildren?: boolean
}

export interface ProgramEnd {
  readonly code: number | null // null when it never started, and after a signal
  readonly signal: NodeJS.Signals | null
  readonly startError?: string // the system's code, such as ENOENT
}

const running = new Set<Program>()

/** Kills all programs that still run. Called at quit, when nobody waits for their answers any more. */
export function killPrograms(): void {
  for (const program of running) program.kill('SIGKILL')
}

const OUTPUT_GRACE_MS = 1_000
const LONGEST_COMPLAINT = 1_000
const onWindows = process.platform === 'win32'

export class Program {
  readonly ended: Promise<ProgramEnd>
  readonly #child: ChildProcessByStdio<Writable, Readable, Readable> | undefined
  #hasEnded = false

  constructor(start: ProgramStart) {
    try {
      this.#child = startProgram(start.command, start.args, {
        cwd: start.cwd,
        env: start.env,
        stdio: ['pipe', 'pipe', 'pipe'],
        windowsHide: true,
        detached: !onWindows, // leads a process group, so that a signal reaches all that it starts
      }) as ChildProcessByStdio<Writable, Readable, Readable>
    } catch (error) {
      this.#hasEnded = true
      this.ended = Promise.resolve(failedStart(error))
      return
    }
    running.add(this)
    this.ended = this.#watch(this.#child, start).finally(() => running.delete(this))
  }

  get pid(): number | undefined {
    return this.#child?.pid
  }

  write(text: string): void {
    if (this.#child?.stdin.writable) this.#child.stdin.write(text)
  }

  endInput(): void {
    if (this.#child?.stdin.writable) this.#child.stdin.end()
  }

  /** Ends the program and everything that it started. On Windows every signal kills at once. */
  kill(signal: 'SIGTERM' | 'SIGKILL'): void {
    if (this.#hasEnded || !this.#child) return
    this.#signalAll(signal)
    if (signal === 'SIGKILL') endProcess(this.#child, signal)
  }

  #watch(
    child: ChildProcessByStdio<Writable, Readable, Readable>,
    { command, onOutput, onErrorOutput, sparesChildren = false }: ProgramStart,
  ): Promise<ProgramEnd> {
    child.stdin.on('error', () => {}) // it may close its input whenever it likes
    child.stdout.on('data', onOutput)
    let complaint = '' // of the shell, if the program cannot be started
    child.stderr.on('data', (bytes: Buffer) => {
      if (complaint.length < LONGEST_COMPLAINT) complaint += bytes.toString()
      onErrorOutput?.(bytes)
    })
    return new Promise((resolve) => {
      let letGo: NodeJS.Timeout | undefined
      child.once('exit', () => {
        this.#hasEnded = true
        if (!sparesChildren && !onWindows) this.#signalAll('SIGKILL')
        // A process that left the group may still hold the output. What has arrived by now is read first.
        letGo = setTimeout(() => setImmediate(() => closeOutput(child)), OUTPUT_GRACE_MS)
      })
      child.on('error', (error) => {
        if (child.pid !== undefined) return // a signal did not reach it
        this.#hasEnded = true
        resolve(failedStart(error))
      })
      child.once('close', (code, signal) => {
        clearTimeout(letGo)
        const startError = isOfShell(complaint, command) ? startErrorOf(code) : undefined
        resolve(startError ? failedStart({ code: startError }) : { code, signal })
      })
    })
  }

  #signalAll(signal: 'SIGTERM' | 'SIGKILL'): void {
    const pid = this.#child?.pid
    if (pid === undefined) return
    if (onWindows) {
      const kill = startProgram('taskkill', ['/pid', String(pid), '/T', '/F'], {
        stdio: 'ignore',
        windowsHide: true,
      })
      kill.on('error', () => {})
      return
    }
    try {
      process.kill(-pid, signal)
    } catch {
      if (!this.#hasEnded) this.#child?.kill(signal)
    }
  }
}

function closeOutput({ stdout, stderr }: { stdout: Readable; stderr: Readable }): void {
  stdout.destroy()
  stderr.destroy()
}

/** Whether the shell could not become the program. It then writes the program's name and a number of a line. */
function isOfShell(complaint: string, command: string): boolean {
  const rest = complaint.startsWith(`${command}: `) ? complaint.slice(command.length + 2) : ''
  return /^(?:line )?\d+: /.test(rest)
}

function startErrorOf(code: number | null): string | undefined {
  if (code === NOT_FOUND) return 'ENOENT'
  return code === NOT_RUNNABLE ? 'EACCES' : undefined
}

function failedStart(error: unknown): ProgramEnd {
  const { code, message } = error as NodeJS.ErrnoException
  return { code: null, signal: null, startError: code ?? message }
}
