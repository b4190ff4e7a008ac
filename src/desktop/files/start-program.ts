// Starts a program that may lie anywhere. The system holds whoever starts one from a drive that went silent, so we
// only start the shell, which is always near, and it becomes the program.

import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { endProcess } from '../system/end-process'

const BECOME = 'exec "$0" "$@"'

/** The codes with which the shell ends when there is no such program, and when it may not be run. */
export const NOT_FOUND = 127
export const NOT_RUNNABLE = 126

/** As `spawn` does, without reading any argument as a command. */
export function startProgram(
  program: string,
  args: readonly string[],
  options: SpawnOptions,
): ChildProcess {
  // Windows has no such step. There the file process has just found the program, which has to do.
  if (process.platform === 'win32') return spawn(program, args, options)
  return spawn('/bin/sh', ['-c', BECOME, program, ...args], options)
}

/** Resolves to what the program writes. Fails when it ends otherwise than well, or not in time. */
export async function readProgram(
  program: string,
  args: readonly string[],
  { env, withinMs }: { readonly env: NodeJS.ProcessEnv; readonly withinMs: number },
): Promise<string> {
  const child = startProgram(program, args, {
    env,
    windowsHide: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const timer = setTimeout(() => endProcess(child, 'SIGKILL'), withinMs)
  let output = ''
  let complaint = ''
  child.stdout?.setEncoding('utf8').on('data', (text: string) => (output += text))
  child.stderr?.setEncoding('utf8').on('data', (text: string) => (complaint += text))
  try {
    return await new Promise((resolve, reject) => {
      child.once('error', reject)
      child.once('close', (code, signal) => {
        if (code === 0) return resolve(output)
        const reason = signal
          ? "it doesn't answer"
          : complaint.trim() || `it ended with code ${code}`
        reject(new Error(`${program} cannot be used: ${reason}`))
      })
    })
  } finally {
    clearTimeout(timer)
  }
}
