// Starts a program that goes on after Ketrel has ended.
import { once } from 'node:events'
import { setTimeout as pause } from 'node:timers/promises'
import { startProgram } from '../files/start-program'

const PROVEN_AFTER_MS = 2000

/** Rejects when the program cannot be started, and when it fails at once. */
export async function startDetached(program: string, args: readonly string[] = []): Promise<void> {
  const child = startProgram(program, args, { detached: true, stdio: 'ignore' })
  child.unref()
  const ended = once(child, 'exit') as Promise<[exitCode: number | null]>
  const [exitCode] = await Promise.race([ended, pause(PROVEN_AFTER_MS, [0] as const)])
  if (exitCode !== 0) throw new Error(`${program} ended at once with status ${exitCode}.`)
}
