// Reads and writes what lies at a path that the user chose. It may be on a network share that went silent: the
// system then holds whoever asks, and neither threads nor signals get a process out of that. So another
// process asks. One that doesn't answer is left behind, and the next one takes its place.

import { fork, type ChildProcess } from 'node:child_process'
import { join, sep } from 'node:path'
import { builtFolder } from '../system/shell-facts'
import type * as disk from './disk'
export type { FileFacts, FoundFile } from './disk'
import type { Answer, Call } from './serve-files'
import { ANSWER_WITHIN_MS, sharedClock, SilentError } from './still-working'

const START_WITHIN_MS = 30_000
const ENDED = 'The process that reads files has ended. Try again.'
const ON_ITS_WAY_MS = 1_000 // an answer that was sent in time
const SENT_IN_A_MS = 4_000 // bytes that reach the other process even on a busy machine
const MOST_AT_ONCE = 4
const PART_BYTES = 128 * 1024

/** The functions of a module as promises. The first argument of each is the path that it works on. */
export type InFileProcess<Module> = {
  readonly [
    Name in keyof Module as Module[Name] extends (...args: never[]) => unknown ? Name : never
  ]: Module[Name] extends (...args: infer Args) => infer Value
    ? (...args: Args) => Promise<Awaited<Value>>
    : never
}

/** `module` is its name in the table of `file-process.ts`. */
export function inFileProcess<Module>(module: string): InFileProcess<Module> {
  return functionsOf(module, async (call) => {
    await turn()
    const process = idle.pop() ?? new FileProcess()
    try {
      return await process.call(call)
    } finally {
      release(process)
      endTurn()
    }
  })
}

export interface HeldFileProcess<Module> {
  readonly disk: InFileProcess<Module>
  end(): void
}

/** The same in a process that nobody else uses, for what goes on from one call to the next. */
export function holdFileProcess<Module>(module: string): HeldFileProcess<Module> {
  const process = new FileProcess()
  return {
    disk: functionsOf(module, (call) => process.call(call)),
    end: () => process.end(),
  }
}

type Wanted = Omit<Call, 'until'>

function functionsOf<Module>(
  module: string,
  run: (call: Wanted) => Promise<unknown>,
): InFileProcess<Module> {
  const get = (_target: object, name: string) => {
    return (...args: readonly unknown[]) => run({ module, name, args })
  }
  return new Proxy({}, { get }) as InFileProcess<Module>
}

/** What `node:fs/promises` does, for any path. */
export const files = inFileProcess<typeof disk>('disk')

/** Those of the paths that exist. Takes at most a second, however many lie on drives that don't answer. */
export function existing(paths: readonly string[]): Promise<string[]> {
  return files.existing(paths.filter((path) => !isSilent(path)))
}

/** The first of the paths at which a program lies, without those on drives that don't answer. */
export function findProgram(
  paths: readonly string[],
  platform = process.platform,
): Promise<string | undefined> {
  return files.findProgram(
    paths.filter((path) => !isSilent(path)),
    platform,
  )
}

/** The bytes of a file of any size, of which only a part is in memory at a time. */
export async function* readInParts(path: string): AsyncGenerator<Uint8Array> {
  const held = holdFileProcess<typeof disk>('disk')
  try {
    const file = await held.disk.openToRead(path)
    for (;;) {
      const part = await held.disk.readPart(path, file, PART_BYTES)
      if (part.length === 0) return
      yield part
    }
  } finally {
    held.end() // and with it the file is closed
  }
}

/** Writes a text that may not fit into memory. What came before a failure stays in the file. */
export async function writeInParts(path: string, parts: AsyncIterable<string>): Promise<void> {
  const held = holdFileProcess<typeof disk>('disk')
  try {
    const file = await held.disk.openToWrite(path)
    for await (const part of parts) await held.disk.writePart(path, file, part)
    await held.disk.closeWritten(path, file)
  } finally {
    held.end()
  }
}

/** Where the process's script lies. Tests bundle it elsewhere. */
export function useFileProcess(script: string): void {
  built = script
}

let built = join(builtFolder, 'file-process.js')
const idle: FileProcess[] = []
const silent = new Map<ChildProcess, readonly string[]>() // the paths that processes left behind wait for

/** A process that starts with its first call, and anew with the next one after it ended. */
class FileProcess {
  #child: ChildProcess | undefined
  #answer: ((answer: Answer | Error) => void) | undefined

  get isUsable(): boolean {
    return this.#child?.connected === true
  }

  async call(wanted: Wanted): Promise<unknown> {
    const path = String(wanted.args[0])
    if (isSilent(path)) throw new SilentError(path)
    const bytes = wanted.args.map((arg) => (arg instanceof Uint8Array ? arg.length : 0))
    const firstSignWithin =
      (this.#child ? ANSWER_WITHIN_MS : START_WITHIN_MS) + Math.max(0, ...bytes) / SENT_IN_A_MS
    const child = (this.#child ??= this.#start())
    keepAlive(child, true)
    let timer: NodeJS.Timeout | undefined
    try {
      return await new Promise((resolve, reject) => {
        let mayBeDone = false
        const giveUp = () => {
          reject(new SilentError(path, mayBeDone))
          this.#leaveBehind([path])
        }
        const wait = (forMs: number) => {
          clearTimeout(timer)
          if (forMs === Infinity) return
          // When we were busy ourselves, the answer may have come meanwhile and is read first.
          timer = setTimeout(() => (timer = setTimeout(giveUp, ON_ITS_WAY_MS)), forMs)
        }
        this.#answer = (answer) => {
          if (answer instanceof Error) return reject(answer)
          if (answer.kind === 'working') {
            mayBeDone = answer.mayBeDone === true
            return wait(answer.withinMs)
          }
          if (answer.kind === 'failed') return reject(asError(answer, path))
          resolve(answer.value)
          if (answer.unanswered.length > 0) this.#leaveBehind(answer.unanswered)
        }
        wait(firstSignWithin)
        const until = sharedClock() + firstSignWithin
        child.send({ ...wanted, until } satisfies Call, (error) => error && reject(error))
      })
    } finally {
      clearTimeout(timer)
      this.#answer = undefined
      keepAlive(child, false)
    }
  }

  /** Lets the process end by itself, as soon as the system lets go of it. It tidies up what it had begun. */
  end(): void {
    this.#answer?.(new Error(ENDED))
    if (this.#child?.connected) this.#child.disconnect()
    this.#child = undefined
  }

  #leaveBehind(paths: readonly string[]): void {
    if (this.#child) silent.set(this.#child, paths)
    this.end()
  }

  #start(): ChildProcess {
    const child = fork(built, [], {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      detached: process.platform !== 'win32', // Ctrl+C in the terminal must not break off a save
      execArgv: ['--title=ketrel-files'],
      // Each call that is not answered holds a thread.
      env: { ...process.env, UV_THREADPOOL_SIZE: '32' },
    })
    const answer = (said: Answer | Error) => {
      if (this.#child === child) this.#answer?.(said)
    }
    child.on('message', (message: Answer) => answer(message))
    child.on('error', answer)
    child.on('exit', () => {
      silent.delete(child)
      answer(new Error(ENDED))
      if (this.#child === child) this.#child = undefined
    })
    return child
  }
}

/** Whether our own process goes on for the other one. */
function keepAlive(child: ChildProcess, isNeeded: boolean): void {
  const how = isNeeded ? 'ref' : 'unref'
  child[how]()
  child.channel?.[how]()
}

/** One process waits for the next call; it starts faster than a new one, and knows what it read. */
function release(process: FileProcess): void {
  if (process.isUsable && idle.length === 0) idle.push(process)
  else process.end()
}

/** Whether a process still waits for this path or a folder above it. Another would only join it. */
function isSilent(path: string): boolean {
  const waitsFor = [...silent.values()].flat()
  return waitsFor.some((other) => path === other || path.startsWith(withSeparator(other)))
}

function withSeparator(folder: string): string {
  return folder.endsWith(sep) ? folder : folder + sep
}

function asError({ message, code }: Answer & { kind: 'failed' }, path: string): Error {
  if (code === 'ESILENT') return new SilentError(path)
  return Object.assign(new Error(message), code !== undefined && { code })
}

let running = 0
const waiting: (() => void)[] = []

async function turn(): Promise<void> {
  if (running === MOST_AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve))
  else running++
}

function endTurn(): void {
  const next = waiting.shift()
  if (next) next()
  else running--
}
