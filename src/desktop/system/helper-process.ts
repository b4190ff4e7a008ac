// A script of ours in a process of its own, with whole records both ways: dates, big integers and bytes
// arrive as they are.
import { fork, type ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import type { HelperProcess } from '../desktop-shell'
import { endProcess } from './end-process'

export function startHelper(script: string, name: string): HelperProcess {
  const child = fork(script, [], {
    serialization: 'advanced',
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    // Ctrl+C in the terminal must reach only us: the helper may still have to stop a statement.
    detached: process.platform !== 'win32',
    execArgv: [
      ...process.execArgv.filter((arg) => !arg.startsWith('--inspect')),
      `--title=${name}`,
    ],
  })
  return helperOf(child)
}

export function helperOf(child: ChildProcess): HelperProcess {
  // A message to a helper that ends just now is lost like one to a helper that ended before.
  const ignoreLost = () => undefined
  child.on('error', ignoreLost)
  return {
    send: (message) => {
      if (child.connected) child.send(message as object, ignoreLost)
    },
    onMessage: (listener) => void child.on('message', listener),
    onOutput: (listener) => {
      const pass = (stream: 'out' | 'err', from: Readable | null) =>
        from?.setEncoding('utf8').on('data', (text: string) => listener(stream, text))
      pass('out', child.stdout)
      pass('err', child.stderr)
    },
    // Not at 'exit': what it wrote last is still on its way then.
    onExit: (listener) => void child.once('close', (exitCode) => listener(exitCode ?? undefined)),
    kill: () => endProcess(child),
  }
}
