// What passes between the application's page and us: its files, its requests, and what is pushed to it.
// Here is decided which page may load, and that only this page is heard.
import { dirname } from 'node:path'
import { IpcChannel } from '../../shared/bridge/channels'
import { bridgeScriptFor, LOAD_ENTRY, ShellChannel } from '../../shared/bridge/page-hooks'
import type { SendRowsAhead } from '../../shared/results/packed-rows'
import type { PageAnswer } from '../browser/browser-page'
import type { PageRules, PageSender, ShellFacts, ShellWindow, WindowSetup } from '../desktop-shell'
import { shellLog } from '../shell-log'
import { readFilesPlace, saveFilesPlace } from './files-place'
import {
  keepPageFiles,
  PAGE_ADDRESS,
  PAGE_ORIGIN,
  readPageFile,
  reportedAddress,
  type PageFile,
  type PageSource,
} from './page-files'
import { pageHeaders } from './page-headers'
import type { RequestTable } from './page-requests'
import { PageSocket, type PageService } from './page-socket'

const KEEP_FILES_AFTER_MS = 5_000 // so that it does not slow down the start

export interface TrafficSetup {
  readonly requests: RequestTable
  readonly rules: () => PageRules | undefined
  readonly window: () => (ShellWindow & { readonly setup: WindowSetup }) | undefined
  readonly platform: ShellFacts['platform']
  /** Our page begins to load, for the first time or anew. */
  readonly pageLoads: () => void
  /** Where the files lie that the user dropped; only the browser can tell. */
  readonly droppedPaths: (dropId: number) => Promise<string[]>
}

export class PageTraffic {
  #socket: PageSocket | undefined
  #keepsFiles = false

  constructor(private readonly setup: TrafficSetup) {}

  async open(windowFolder: string): Promise<void> {
    if (this.#socket) return
    const service: PageService = {
      request: async (channel, args, sendRowsAhead) =>
        this.setup.requests.answer(this.#sender(sendRowsAhead), channel, args),
      oneWay: (channel, args) => this.#hear(channel, args),
      file: (path) => this.#readFile(path),
    }
    this.#socket = await PageSocket.open(PAGE_ORIGIN, service, readFilesPlace(windowFolder))
    saveFilesPlace(windowFolder, this.#socket.place)
  }

  /** The script that connects the page to us. */
  bridgeFor({ bridgeScript }: WindowSetup): string {
    const { url: socketUrl, token } = this.#opened()
    const { platform } = this.setup
    return bridgeScriptFor({ socketUrl, token, pageOrigin: PAGE_ORIGIN, platform }, bridgeScript)
  }

  push(channel: string, payload: [] | [unknown]): void {
    this.#socket?.push(channel, payload)
  }

  /** The page is gone; what is pushed from now on has no reader. */
  forgetPage(): void {
    this.#socket?.forgetPage()
  }

  /** Answers a request for an address. `document` is true when the window itself would show it. */
  async answerLoad(address: string, { document }: { document: boolean }): Promise<PageAnswer> {
    const source = this.#source()
    const rules = this.setup.rules()
    const filesUrl = this.#socket?.filesUrl
    // The browser fails to read a file there when the machine changes its network at that moment.
    if (!document && filesUrl && address.startsWith(`${filesUrl}/`)) {
      return this.#readFile(address.slice(filesUrl.length))
    }
    const inside = address.startsWith(`${PAGE_ORIGIN}/`)
    if (document && !(source && rules?.isAppUrl(reportedAddress(address, source)))) {
      if (!inside) rules?.openOutside(address)
      return { status: 204, headers: {} } // the page stays as it is
    }
    if (!source || !inside) return { status: 403, headers: {} }
    const socket = this.#opened()
    if (!document) return { readAt: socket.filesUrl + address.slice(PAGE_ORIGIN.length) }
    const load = socket.expectPage()
    const answer = await readPageFile(address, source)
    this.setup.pageLoads()
    this.#keepFiles(source)
    const headers = {
      ...answer.headers,
      ...pageHeaders(socket.url, source.devUrl),
      'Server-Timing': `${LOAD_ENTRY};desc="${load}"`,
    }
    return { ...answer, headers }
  }

  #keepFiles({ folder, devUrl }: PageSource): void {
    if (this.#keepsFiles || devUrl) return
    this.#keepsFiles = true
    const failed = (error: unknown) =>
      shellLog.warn("[ketrel] the page's files stay on disk:", error)
    setTimeout(() => void keepPageFiles(folder).catch(failed), KEEP_FILES_AFTER_MS).unref()
  }

  async #readFile(path: string): Promise<PageFile> {
    const source = this.#source()
    if (!source) return { status: 404, headers: {}, body: new Uint8Array() }
    return readPageFile(PAGE_ORIGIN + path, source)
  }

  #opened(): PageSocket {
    if (!this.#socket) throw new Error('The page was shown before its road to us was open.')
    return this.#socket
  }

  #hear(channel: string, args: unknown[]): void {
    if (!this.setup.window()) return // its last words, after it was closed
    if (channel === ShellChannel.openOutside) this.setup.rules()?.openOutside(String(args[0]))
    else if (channel === ShellChannel.filesDropped) void this.#takeDroppedFiles(Number(args[0]))
    // A page may not name paths by itself: only those of files that the user dropped.
    else if (channel !== IpcChannel.DataFileDrop) {
      this.setup.requests.tell(this.#sender(), channel, args)
    }
  }

  async #takeDroppedFiles(dropId: number): Promise<void> {
    const paths = await this.setup.droppedPaths(dropId)
    if (paths.length === 0 || !this.setup.window()) return
    this.setup.requests.tell(this.#sender(), IpcChannel.DataFileDrop, [paths])
  }

  #sender(sendRowsAhead: SendRowsAhead = () => {}): PageSender {
    const window = this.setup.window()
    const source = this.#source()
    if (!window || !source) throw new Error('The window is closed.')
    return { url: reportedAddress(PAGE_ADDRESS, source), window, sendRowsAhead }
  }

  #source(): PageSource | undefined {
    const setup = this.setup.window()?.setup
    return (
      setup && { folder: dirname(setup.page.file), devUrl: setup.page.devUrl, icon: setup.icon }
    )
  }
}
