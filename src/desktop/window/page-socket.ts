// The road for all traffic between the page and the application: one WebSocket on the loopback
// interface. Other programs and other pages can reach the port, so a caller must come from our page's
// address and begin with the token, which only the bridge script knows; each load of the page lets in
// one connection, which names that load. A page that is reloaded early would else take the place of the
// one that follows it.
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketServer, type WebSocket } from 'ws'
import { sendListsAhead } from '../../shared/bridge/lists-ahead'
import { decodeFrame, encodeFrame, type AppFrame, type PageFrame } from '../../shared/bridge/wire'
import { errorInfoOf } from '../../shared/errors/error-info'
import { errorText } from '../../shared/errors/error-text'
import { noticesOf } from '../../shared/errors/failure-notices'
import { lossOf } from '../../shared/errors/loss'
import { sendRowsAhead, type SendRowsAhead } from '../../shared/results/packed-rows'
import { shellLog } from '../shell-log'
import { newFilesPlace, type FilesPlace } from './files-place'
import type { PageFile } from './page-files'

const HELLO_WITHIN_MS = 10_000
const LARGEST_MESSAGE = 1024 ** 3
const MOST_BEFORE_HELLO = 256 * 1024 // the token is far shorter, but more may follow it at once

export interface PageService {
  /** A file of the page, for the browser alone: see `filesUrl`. */
  file(path: string): Promise<PageFile>
  /** What it resolves to is the answer; what it throws is the failure's text. */
  request(channel: string, args: unknown[], sendRowsAhead: SendRowsAhead): Promise<unknown>
  oneWay(channel: string, args: unknown[]): void
}

export class PageSocket {
  readonly token = randomBytes(32).toString('base64url')
  #page: WebSocket | undefined
  #admits = false
  #load = 0 // the last one
  #waitingFrames: AppFrame[] = []

  private constructor(
    readonly url: string,
    /**
     * The address from which the browser reads the page's files, each by its path behind this. That is many
     * times faster than over its pipe, and the page does not see the difference.
     */
    readonly filesUrl: string,
    readonly place: FilesPlace,
    private readonly service: PageService,
  ) {}

  static async open(
    pageOrigin: string,
    service: PageService,
    wanted = newFilesPlace(),
  ): Promise<PageSocket> {
    const filesPath = wanted.path
    const http = createServer((request, response) => {
      void answerFile(request, response, { pageOrigin, filesPath, service })
    })
    const port = await listen(http, wanted.port).catch(() => listen(http, 0)) // taken meanwhile
    http.unref()
    const host = `127.0.0.1:${port}`
    const place = { port, path: filesPath }
    const socket = new PageSocket(`ws://${host}/`, `http://${host}${filesPath}`, place, service)
    const server = new WebSocketServer({
      server: http,
      perMessageDeflate: false,
      maxPayload: LARGEST_MESSAGE,
      verifyClient: ({ origin, req }: { origin: string; req: IncomingMessage }) => {
        if (origin === pageOrigin && req.headers.host === host) return true
        shellLog.warn('[ketrel] refused a connection to the bridge from', origin || 'no page')
        return false
      },
    })
    server.on('connection', (connection, request) => socket.#greet(connection, request))
    return socket
  }

  /**
   * To be called when a page begins to load: ends the old page's connection and allows one of the new page.
   * Returns the name of this load.
   */
  expectPage(): string {
    this.#page?.terminate()
    this.#page = undefined
    this.#admits = true
    this.#waitingFrames = []
    return String(++this.#load)
  }

  /** No page is there any more: what is pushed from now on has no reader. */
  forgetPage(): void {
    this.#page?.terminate()
    this.#page = undefined
    this.#admits = false
    this.#waitingFrames = []
  }

  push(channel: string, payload: [] | [unknown]): void {
    this.#send({ kind: 'push', channel, payload })
  }

  #send(frame: AppFrame): void {
    if (this.#page) this.#page.send(encodeFrame(frame))
    else if (this.#admits) this.#waitingFrames.push(frame) // the page loads and connects in a moment
  }

  #greet(connection: WebSocket, { socket, url }: IncomingMessage): void {
    connection.binaryType = 'nodebuffer'
    connection.on('error', () => connection.terminate())
    const silent = setTimeout(() => connection.terminate(), HELLO_WITHIN_MS)
    // Whoever has not shown the token yet must not fill our memory with one endless message.
    let received = 0
    const count = (bytes: Buffer) => {
      received += bytes.length
      if (received > MOST_BEFORE_HELLO) connection.terminate()
    }
    socket.on('data', count)
    connection.once('close', () => clearTimeout(silent))
    connection.once('message', (bytes: Buffer) => {
      clearTimeout(silent)
      socket.off('data', count)
      const isExpected = this.#admits && url === `/${this.#load}`
      if (!isExpected || !this.#isHello(bytes)) {
        shellLog.warn('[ketrel] refused a connection to the bridge without a valid token')
        connection.terminate()
        return
      }
      this.#admits = false
      this.#page = connection
      connection.on('message', (message: Buffer) => this.#receive(connection, message))
      for (const frame of this.#waitingFrames.splice(0)) this.#send(frame)
    })
  }

  #isHello(bytes: Buffer): boolean {
    const frame = readFrame(bytes)
    if (frame?.kind !== 'hello') return false
    const given = Buffer.from(frame.token)
    const expected = Buffer.from(this.token)
    return given.length === expected.length && timingSafeEqual(given, expected)
  }

  #receive(connection: WebSocket, bytes: Buffer): void {
    const frame = readFrame(bytes)
    if (frame?.kind === 'oneWay') this.service.oneWay(frame.channel, frame.args)
    else if (frame?.kind === 'request') void this.#answer(connection, frame)
    else connection.terminate()
  }

  async #answer(connection: WebSocket, { id, channel, args }: PageFrame & { kind: 'request' }) {
    const send = (frame: AppFrame) => {
      if (connection === this.#page) connection.send(encodeFrame(frame))
    }
    const sendAhead: SendRowsAhead = (part, bytes) => send({ kind: 'rowsAhead', id, part, bytes })
    try {
      const value = await this.service.request(channel, args, sendAhead)
      const short = sendListsAhead(sendRowsAhead(value, sendAhead), (field, items) =>
        send({ kind: 'itemsAhead', id, field, items }),
      )
      send({ kind: 'answer', id, value: short })
    } catch (error) {
      const { code, editIndex, byRoutine, onlyReads } = errorInfoOf(error) ?? {}
      const loss = lossOf(error)
      const notices = noticesOf(error)
      send({
        kind: 'failure',
        id,
        message: errorText(error),
        ...(code !== undefined && { code }),
        ...(editIndex !== undefined && { editIndex }),
        ...(byRoutine && { byRoutine }),
        ...(onlyReads && { onlyReads }),
        ...(loss && { loss }),
        ...(notices.length > 0 && { notices }),
      })
    }
  }
}

async function listen(http: Server, port: number): Promise<number> {
  await once(http.listen(port, '127.0.0.1'), 'listening')
  return (http.address() as AddressInfo).port
}

interface FileAnswers {
  readonly pageOrigin: string
  readonly filesPath: string
  readonly service: PageService
}

async function answerFile(
  { url = '', method }: IncomingMessage,
  response: ServerResponse,
  { pageOrigin, filesPath, service }: FileAnswers,
): Promise<void> {
  if (method !== 'GET' || !url.startsWith(`${filesPath}/`)) {
    response.writeHead(404).end()
    return
  }
  const { status, headers, body } = await service.file(url.slice(filesPath.length))
  response.writeHead(status, { ...headers, 'Access-Control-Allow-Origin': pageOrigin }).end(body)
}

function readFrame(bytes: Buffer): PageFrame | undefined {
  try {
    return decodeFrame(bytes) as PageFrame
  } catch {
    return undefined
  }
}
