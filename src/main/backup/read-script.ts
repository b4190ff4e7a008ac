// The bytes of a restore script as they come from the disk, unpacked where it is compressed, or from a program.
// Nothing of it is held, however large it is.

import { once } from 'node:events'
import { Readable } from 'node:stream'
import { createGunzip } from 'node:zlib'
import { readInParts } from '../../desktop/files/in-file-process'
import { startProgram } from '../../desktop/files/start-program'
import { errorText } from '../../shared/errors/error-text'
import { toolEnvironment } from './tool-environment'

export type ScriptSource = ScriptFile | ScriptProgram

interface ScriptFile {
  readonly path: string
  readonly gunzip: boolean
}

/** Writes the same script each time it is called. */
interface ScriptProgram {
  readonly program: string
  readonly args: readonly string[]
}

/** Fails with a sentence for the user when the script cannot be read or unpacked to its end. */
export function readScript(source: ScriptSource): AsyncGenerator<Uint8Array> {
  return 'path' in source ? readScriptFile(source) : readOutput(source)
}

async function* readScriptFile({ path, gunzip }: ScriptFile): AsyncGenerator<Uint8Array> {
  const file = Readable.from(readInParts(path), { objectMode: false })
  const source = gunzip ? file.pipe(createGunzip()) : file
  if (source !== file) file.on('error', (error) => source.destroy(error))
  try {
    yield* source
  } catch (cause) {
    const isPacking = (cause as NodeJS.ErrnoException).code?.startsWith('Z_')
    const what = isPacking ? 'decompress' : `read ${path}`
    throw new Error(`Cannot ${what}: ${errorText(cause)}`, { cause })
  } finally {
    file.destroy()
  }
}

async function* readOutput({ program, args }: ScriptProgram): AsyncGenerator<Uint8Array> {
  const child = startProgram(program, args, {
    env: toolEnvironment({}),
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  })
  let complaint = ''
  child.stderr!.on('data', (text) => (complaint = `${complaint}${text}`.slice(-MOST_SHOWN)))
  const closed = once(child, 'close')
  closed.catch(() => {}) // awaited below, unless the reader has had enough before
  try {
    yield* child.stdout!
    const [exitCode] = (await closed) as [number | null]
    if (exitCode !== 0) throw new Error(complaint.trim() || `${program} ended early.`)
  } finally {
    child.kill()
  }
}

const MOST_SHOWN = 2_000
