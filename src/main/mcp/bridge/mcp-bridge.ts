// Connects AI clients that can only start a program: relays each line of its standard input to the MCP server
// of the running Ketrel, and writes each answer back as a line.

import { createInterface } from 'node:readline'
import { basename } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { findDataFolder } from './find-server'
import { createRelay } from './relay'

export interface BridgeStreams {
  readonly userDataDir: string
  readonly stdin: Readable
  readonly stdout: Writable
}

/** Resolves when the input has ended and everything in it is answered. */
export async function runBridge({ userDataDir, stdin, stdout }: BridgeStreams): Promise<void> {
  const relay = createRelay(userDataDir)
  const pending = new Set<Promise<void>>()
  stdout.on('error', () => {}) // the client has gone, and will close the input too

  for await (const line of createInterface({ input: stdin, crlfDelay: Infinity })) {
    if (line.trim() === '') continue
    const relayed = relay(line.trim()).then(async (answer) => {
      if (answer !== undefined) await writeLine(stdout, answer)
      pending.delete(relayed)
    })
    pending.add(relayed)
  }
  await Promise.all(pending)
}

function writeLine(stdout: Writable, message: unknown): Promise<void> {
  return new Promise((resolve) => {
    stdout.write(`${JSON.stringify(message)}\n`, () => resolve())
  })
}

// The application loads this script too, and then hands its own folder in.
if (basename(process.argv[1] ?? '') === 'mcp-bridge.js') {
  const { stdin, stdout } = process
  await runBridge({ userDataDir: findDataFolder(), stdin, stdout })
  process.exit(0)
}
