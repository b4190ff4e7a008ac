// One application per data folder. The lock is an exclusive transaction on a small database file: it is
// taken at once, refuses the second taker, and is free again however its holder ended.
//
// A second launch hands its arguments to the holder over the loopback interface. Port and password lie
// in a file that only this user can read.
import { randomBytes } from 'node:crypto'
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer, type AddressInfo, type Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { shellLog } from '../shell-log'

export interface Launch {
  readonly args: string[]
  readonly workingFolder: string
}

interface Address {
  readonly port: number
  readonly password: string
}

const HAND_OVER_WITHIN_MS = 3000
const FIND_AGAIN_MS = 50
const LONGEST_MESSAGE = 1024 * 1024

export class InstanceLock {
  #lock: Database.Database | undefined
  #server: Server | undefined

  constructor(
    private readonly dataFolder: () => string,
    private readonly onLaunch: (launch: Launch) => void,
  ) {}

  claim(): boolean {
    if (this.#lock) return true
    mkdirSync(this.dataFolder(), { recursive: true, mode: 0o700 })
    accessSync(this.dataFolder(), constants.W_OK) // SQLite would not say why it cannot open its file
    const lock = new Database(join(this.dataFolder(), 'instance.lock'), { timeout: 0 })
    try {
      lock.pragma('journal_mode = MEMORY')
      lock.exec('BEGIN EXCLUSIVE')
    } catch (error) {
      lock.close()
      if ((error as { code?: string }).code === 'SQLITE_BUSY') return false
      throw error
    }
    this.#lock = lock
    this.#listen()
    return true
  }

  /** To be called when this process is sure to end. A launch that comes now waits until it has. */
  hearNoMore(): void {
    if (!this.#lock) return
    this.#server?.close()
    rmSync(this.#addressFile, { force: true })
  }

  /** Whether the process that holds the lock hears no launches any more, or not yet. */
  get isHolderDeaf(): boolean {
    return !existsSync(this.#addressFile)
  }

  release(): void {
    if (!this.#lock) return
    this.hearNoMore()
    this.#lock.close()
    this.#lock = undefined
  }

  /**
   * Sends a launch to the process that holds the lock, and tries again for a while. The other process may
   * have only just started and not listen yet, or be about to end.
   */
  async handOver(launch: Launch): Promise<void> {
    const deadline = Date.now() + HAND_OVER_WITHIN_MS
    while (!(await this.#reaches(launch)) && Date.now() < deadline) await pause(FIND_AGAIN_MS)
  }

  /** Whether somebody listened. What was sent once is never sent again. */
  async #reaches(launch: Launch): Promise<boolean> {
    let address: Address
    try {
      address = JSON.parse(readFileSync(this.#addressFile, 'utf8')) as Address
    } catch {
      return false // also when it is half written
    }
    return new Promise((resolve) => {
      let isConnected = false
      const socket = connect(address.port, '127.0.0.1', () => {
        isConnected = true
      })
      socket.setTimeout(HAND_OVER_WITHIN_MS, () => socket.destroy())
      socket.on('error', () => socket.destroy())
      socket.on('close', () => resolve(isConnected))
      socket.end(JSON.stringify({ password: address.password, ...launch }))
      socket.resume()
    })
  }

  get #addressFile(): string {
    return join(this.dataFolder(), 'instance.json')
  }

  #listen(): void {
    const password = randomBytes(24).toString('base64url')
    // Half open: the second launch ends only when we have read it and hung up.
    const server = createServer({ allowHalfOpen: true }, (socket) => {
      void readLaunch(socket, password).then((launch) => {
        socket.end()
        if (launch) this.onLaunch(launch)
      })
    })
    server.unref()
    this.#server = server
    server.listen(0, '127.0.0.1', () => {
      const { port } = server.address() as AddressInfo
      try {
        rmSync(this.#addressFile, { force: true }) // an older file could have other rights
        writeFileSync(this.#addressFile, JSON.stringify({ port, password }), { mode: 0o600 })
      } catch (error) {
        // This happens on a full disk, for example. A second launch then ends by itself, and nobody hears
        // of it.
        shellLog.warn('[ketrel] a second launch will not be noticed:', error)
      }
    })
  }
}

async function readLaunch(socket: Socket, password: string): Promise<Launch | undefined> {
  const parts: Buffer[] = []
  let length = 0
  try {
    socket.setTimeout(HAND_OVER_WITHIN_MS, () => socket.destroy())
    for await (const part of socket as AsyncIterable<Buffer>) {
      parts.push(part)
      length += part.length
      if (length > LONGEST_MESSAGE) return undefined
    }
    const message = JSON.parse(Buffer.concat(parts).toString('utf8')) as Launch & Address
    if (message.password !== password) return undefined
    return { args: message.args, workingFolder: message.workingFolder }
  } catch {
    return undefined // a stranger on the port
  }
}
