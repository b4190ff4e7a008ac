// Runs a short command to its end and collects what it wrote. It never throws and never takes longer than it
// may.

import { Program, type ProgramEnd, type ProgramStart } from './program'

const MAX_OUTPUT_BYTES = 256 * 1024

export interface CommandResult extends ProgramEnd {
  readonly ok: boolean // it ended by itself, without a complaint
  readonly stdout: string
  readonly stderr: string
  readonly timedOut: boolean // or wrote too much
}

export type CommandStart = Omit<ProgramStart, 'onOutput' | 'onErrorOutput'> & {
  readonly timeoutMs: number
}

export async function runCommand({ timeoutMs, ...start }: CommandStart): Promise<CommandResult> {
  const stdout: Buffer[] = []
  const stderr: Buffer[] = []
  let timedOut = false
  const stop = () => {
    timedOut = true
    program.kill('SIGKILL')
  }
  const collectInto = (output: Buffer[]) => {
    let length = 0
    return (bytes: Buffer) => {
      length += bytes.length
      if (length <= MAX_OUTPUT_BYTES) output.push(bytes)
      else stop()
    }
  }
  const program = new Program({
    ...start,
    onOutput: collectInto(stdout),
    onErrorOutput: collectInto(stderr),
  })
  program.endInput()
  const timer = setTimeout(stop, timeoutMs)
  const end = await program.ended
  clearTimeout(timer)
  return {
    ...end,
    ok: end.code === 0 && !timedOut,
    stdout: Buffer.concat(stdout).toString('utf8'),
    stderr: Buffer.concat(stderr).toString('utf8'),
    timedOut,
  }
}
