// A coding agent at work: it reads and writes one JSON document a line, and never outlives the answer that it
// was started for.

import { LineReader } from './line-reader'
import { Program, type ProgramEnd } from './program'
import type { WorkingTime } from './working-time'

const MAX_LINE_BYTES = 8 * 1024 * 1024
const ERROR_TAIL_LENGTH = 1_500
const LAST_RESORT_MS = 2_000

export interface AgentStart {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
  readonly onLine: (line: string) => void
  readonly workingTime: WorkingTime
  readonly signal?: AbortSignal | undefined
  readonly maxLineBytes?: number
}

export interface AgentEnd extends ProgramEnd {
  readonly errorTail: string // the last that it wrote to its standard error
  readonly timedOut: boolean
  readonly aborted: boolean
  readonly skippedLines: number // too long to be read
}

export interface AgentProcess {
  readonly pid: number | undefined
  write(document: unknown): void
  endInput(): void
  /** Asks the program to end, and kills it when it does not. */
  kill(): void
  /** Resolves after the last line was read. A program that cannot be started ends at once. */
  readonly ended: Promise<AgentEnd>
}

export function startAgentProcess({
  onLine,
  workingTime,
  signal,
  maxLineBytes = MAX_LINE_BYTES,
  ...start
}: AgentStart): AgentProcess {
  const lines = new LineReader(onLine, maxLineBytes)
  let errorTail = ''
  const program = new Program({
    ...start,
    onOutput: (bytes) => lines.read(bytes),
    onErrorOutput: (bytes) => (errorTail = (errorTail + bytes).slice(-ERROR_TAIL_LENGTH)),
  })

  let lastResort: NodeJS.Timeout | undefined
  const kill = () => {
    program.kill('SIGTERM')
    lastResort ??= setTimeout(() => program.kill('SIGKILL'), LAST_RESORT_MS)
  }
  let [timedOut, aborted] = [false, false]
  const stopListening = new AbortController()
  const stopOn = (reason: AbortSignal | undefined, stop: () => void) => {
    if (reason?.aborted) stop()
    else reason?.addEventListener('abort', stop, { once: true, signal: stopListening.signal })
  }
  stopOn(workingTime.isOver, () => {
    timedOut = true
    kill()
  })
  stopOn(signal, () => {
    aborted = true
    kill()
  })

  return {
    pid: program.pid,
    write: (document) => program.write(`${JSON.stringify(document)}\n`),
    endInput: () => program.endInput(),
    kill,
    ended: program.ended.then((end) => {
      clearTimeout(lastResort)
      stopListening.abort()
      lines.finish()
      return { ...end, errorTail, timedOut, aborted, skippedLines: lines.skippedLines }
    }),
  }
}
