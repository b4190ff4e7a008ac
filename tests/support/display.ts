// A screen for windows that nobody needs to see, with a window manager, since without one a window can
// neither be maximised nor take the focus.
import { spawn, type ChildProcess } from 'node:child_process'
import type { Readable } from 'node:stream'
import { atEnd } from './at-end'

export interface Display {
  readonly name: string // for the variable DISPLAY
  /** As when the user's session ends, or its server crashes. */
  end(): void
}

export async function startDisplay(): Promise<Display> {
  // The server chooses a free number itself and tells it on the fourth channel.
  const args = ['-displayfd', '3', '-screen', '0', '1440x900x24', '-nolisten', 'tcp']
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  atEnd(() => server.kill())
  const name = `:${await firstLine(server)}`
  const manager = spawn('openbox', [], { env: { ...process.env, DISPLAY: name }, stdio: 'ignore' })
  const failed = new Promise<never>((_resolve, reject) => manager.once('error', reject))
  const started = new Promise<void>((resolve) => manager.once('spawn', resolve))
  atEnd(() => manager.kill())
  await Promise.race([started, failed])
  return { name, end: () => void server.kill() }
}

function firstLine(server: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = ''
    const numbers = server.stdio[3] as Readable
    numbers.setEncoding('utf8').on('data', (part: string) => {
      text += part
      if (text.includes('\n')) resolve(text.trim())
    })
    server.once('error', reject)
    server.once('exit', (code) => reject(new Error(`Xvfb ended with status ${code}.`)))
  })
}
