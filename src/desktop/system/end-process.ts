// Ends a process for good. A drive that went silent may hold it, and then no signal ends it before the drive
// answers again.

import type { ChildProcess } from 'node:child_process'

const KILL_AFTER_MS = 1_000
const LEAVE_AFTER_MS = 1_000

/** Its 'close' event comes in any case. A process that does not end is left behind, and no longer listened to. */
export function endProcess(child: ChildProcess, signal: NodeJS.Signals = 'SIGTERM'): void {
  if (child.exitCode !== null || child.signalCode !== null) return
  child.kill(signal)
  const leave = () => {
    if (child.connected) child.disconnect()
    for (const stream of child.stdio) stream?.destroy()
    child.unref()
    child.emit('close', null, 'SIGKILL')
  }
  const kill = () => {
    child.kill('SIGKILL')
    timer = setTimeout(leave, LEAVE_AFTER_MS)
  }
  let timer = setTimeout(kill, signal === 'SIGKILL' ? 0 : KILL_AFTER_MS)
  child.once('close', () => clearTimeout(timer))
}
