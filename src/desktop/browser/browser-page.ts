// One browser with its one page, from its start to its end: loads addresses, runs our scripts before
// the page's own, answers what the page asks to load, and tells what happens to the window.
import type { GoneReason } from '../desktop-shell'
import { BrowserGoneError, ignoreGone, type DevToolsEvent } from './devtools-connection'
import { formerBrowserGone } from './former-browser'
import type { BrowserSetup } from './browser-arguments'
import { startBrowser, type Browser } from './start-browser'

export type PageAnswer =
  | {
      readonly status: number
      readonly headers: Readonly<Record<string, string>>
      readonly body?: Uint8Array
    }
  /**
   * The browser reads the answer from this address, without the page noticing. When that fails, it asks for
   * this address in turn.
   */
  | { readonly readAt: string }

export interface BrowserPageEvents {
  /** Answers a request of the page. `document` is true when the window itself would show the address. */
  answer(address: string, wants: { document: boolean }): Promise<PageAnswer>
  loaded(): void
  /**
   * The window does not show all of the page. A script has replaced it by a document that needs no answer of
   * ours, or the user has pressed Escape, which stops what is still on its way.
   */
  pageMissing(): void
  /** The page's process died; the window is still there. */
  pageGone(reason: GoneReason, exitCode: number): void
  /** The user wants the window closed; it stays until `close`. */
  closeAsked(): void
  /** The window is gone because it was closed. */
  closed(): void
  /** The browser ended although nobody closed its window. */
  browserGone(reason: GoneReason, exitCode: number): void
  /** One of our isolated scripts is about to run in a new page. */
  worldStarted(world: string): void
  message(binding: string, text: string): void
  downloaded(file: string, suggestedName: string): void
  /** The system has opened this address in our browser, which refuses it. */
  strayPage(address: string): void
}

export interface IsolatedScript {
  readonly world: string
  readonly binding: string
  readonly source: string
}

const ATTACH_WITHIN_MS = 20_000
const END_WITHIN_MS = 3000
const LINES_OF_REASON = 8 // some come from its other processes, after the reason
const WRITTEN_WITHIN_MS = 10_000 // for the page's storage, which must not be lost on a slow disk

export class BrowserPage {
  #loads = 0 // how many of our own loads still wait for the page before them to go
  #lastLoad = 0
  #navigating = false // a new page was asked for, and the old one may still refuse to go
  #arriving = false // the new page is there, and still loads its parts
  #hasAllParts = false
  #closed = false
  #hasBridge = false
  #session = ''
  #onWindowGone = () => {}
  readonly #worlds = new Map<string, number>() // the context of each world in the present page
  readonly #downloads = new Map<string, string>()

  private constructor(
    private readonly browser: Browser,
    private readonly events: BrowserPageEvents,
    private readonly downloadFolder: string,
    readonly target: string,
  ) {}

  static async start(
    setup: BrowserSetup & { scripts: readonly IsolatedScript[]; downloadFolder: string },
    events: BrowserPageEvents,
  ): Promise<BrowserPage> {
    await formerBrowserGone(setup.profileFolder)
    const browser = startBrowser(setup)
    let page: BrowserPage | undefined
    try {
      const target = await withTimeout(firstPage(browser), ATTACH_WITHIN_MS)
      page = new BrowserPage(browser, events, setup.downloadFolder, target)
      await page.#prepare(setup.scripts)
      return page
    } catch (cause) {
      // There was a window, and it was closed or killed at once: the events tell which.
      if (page && (await withTimeout(browser.ended, WRITTEN_WITHIN_MS).catch(() => false))) {
        throw new BrowserGoneError('The window went as soon as it was there.', { cause })
      }
      browser.process.kill('SIGKILL')
      await browser.ended
      throw new Error(notOpened(setup.program, browser.lastWords()), { cause })
    }
  }

  get devTools() {
    return this.browser.devTools
  }

  async #prepare(scripts: readonly IsolatedScript[]): Promise<void> {
    this.devTools.onEvent((event) => this.#notice(event))
    void this.browser.ended.then(({ exitCode, signal }) => {
      if (this.#closed) return
      this.#closed = true
      if (exitCode === 0) this.events.closed()
      else this.events.browserGone(signal ? 'killed' : 'crashed', exitCode ?? 0)
    })
    const { sessionId } = await this.devTools.send<{ sessionId: string }>('Target.attachToTarget', {
      targetId: this.target,
      flatten: true,
    })
    this.#session = sessionId
    await Promise.all([
      this.devTools.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: this.downloadFolder,
        eventsEnabled: true,
      }),
      this.command('Page.enable'),
      this.command('Runtime.enable'),
      // Without this, each `new Error` would compile the functions on its stack again, which delays the
      // page's start by 100 ms.
      this.command('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      this.command('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      ...scripts.flatMap(({ world, binding, source }) => [
        this.command('Runtime.addBinding', { name: binding, executionContextName: world }),
        this.command('Page.addScriptToEvaluateOnNewDocument', { source, worldName: world }),
      ]),
    ])
  }

  /** The script of the main world that runs before the page's own. */
  async useBridge(source: string): Promise<void> {
    // The script stays for the browser's life. A dead page, which is about to be loaded again, could not
    // take it.
    if (this.#hasBridge) return
    this.#hasBridge = true
    try {
      await this.command('Page.addScriptToEvaluateOnNewDocument', { source })
    } catch (error) {
      this.#hasBridge = false // the page died at this moment
      throw error
    }
  }

  /** Loads the address, and again when the user's Escape stops it: the window would stay as it is. */
  async load(address: string): Promise<void> {
    const load = ++this.#lastLoad
    this.#loads++
    try {
      let isStopped: boolean
      do {
        const params = { url: address }
        const { errorText } = await this.command<{ errorText?: string }>('Page.navigate', params)
        isStopped = errorText === 'net::ERR_ABORTED'
      } while (isStopped && load === this.#lastLoad && !this.#closed)
    } finally {
      this.#loads--
    }
  }

  command<Result = Record<string, unknown>>(method: string, params?: Record<string, unknown>) {
    return this.devTools.send<Result>(method, params, this.#session)
  }

  /** Calls a global function of one of our isolated worlds with a text. */
  async callIn(world: string, name: string, text: string): Promise<void> {
    const contextId = this.#worlds.get(world)
    if (contextId === undefined) return
    const expression = `${name}(${JSON.stringify(text)})`
    await this.command('Runtime.evaluate', { expression, contextId })
  }

  /** True for a few seconds after a press of the user; in a world of ours no page script can forge it. */
  async hasUserActivation(world: string): Promise<boolean> {
    const contextId = this.#worlds.get(world)
    if (contextId === undefined) return false
    const { result } = await this.command<{ result: { value: boolean } }>('Runtime.evaluate', {
      expression: 'navigator.userActivation.isActive',
      contextId,
    })
    return result.value
  }

  async toggleDeveloperTools(): Promise<void> {
    const { targetInfos } = await this.devTools.send<{
      targetInfos: { targetId: string; url: string }[]
    }>('Target.getTargets')
    const open = targetInfos.find(({ url }) => url.startsWith('devtools:'))
    if (open) await this.devTools.send('Target.closeTarget', { targetId: open.targetId })
    else await this.devTools.send('Target.openDevTools', { targetId: this.target })
  }

  /**
   * Closes the window without asking anybody; the page still gets `pagehide`. Resolves when the browser has
   * written everything and ended.
   */
  async end(): Promise<void> {
    const { devTools, ended, process } = this.browser
    const windowGone = new Promise<void>((resolve) => (this.#onWindowGone = resolve))
    try {
      if (!this.#closed) {
        this.#closed = true
        // The browser gives a closing page half a second, in which a busy one has not saved its work yet.
        const expression = `dispatchEvent(new Event('pagehide'))`
        const saved = this.command('Runtime.evaluate', { expression })
        await withTimeout(saved, END_WITHIN_MS).catch(() => {})
        const closing = devTools.send('Target.closeTarget', { targetId: this.target })
        await withTimeout(Promise.all([closing, windowGone]), END_WITHIN_MS)
      }
    } catch (error) {
      ignoreGone(error)
    }
    // The browser may go on without a window, as it always does on macOS.
    devTools.send('Browser.close').catch(ignoreGone)
    await withTimeout(ended, WRITTEN_WITHIN_MS).catch(() => process.kill('SIGKILL'))
  }

  #notice({ method, params, sessionId }: DevToolsEvent): void {
    if (sessionId === undefined) this.#noticeBrowser(method, params)
    else if (sessionId === this.#session) this.#noticePage(method, params)
  }

  #noticeBrowser(method: string, params: Record<string, unknown>): void {
    if (method === 'Target.targetCrashed' && params.targetId === this.target) {
      this.#worlds.clear()
      this.#navigating = false
      this.events.pageGone(goneReason(params.status as string), params.errorCode as number)
    } else if (method === 'Target.targetDestroyed' && params.targetId === this.target) {
      this.#onWindowGone()
      if (this.#closed) return
      this.#closed = true
      this.events.closed()
    } else if (method === 'Target.targetCreated') {
      this.#refuseWindow(params.targetInfo as TargetInfo)
    } else if (method === 'Browser.downloadWillBegin') {
      this.#downloads.set(params.guid as string, params.suggestedFilename as string)
    } else if (method === 'Browser.downloadProgress' && params.state !== 'inProgress') {
      const name = this.#downloads.get(params.guid as string)
      this.#downloads.delete(params.guid as string)
      if (name !== undefined && params.state === 'completed') {
        this.events.downloaded(`${this.downloadFolder}/${params.guid as string}`, name)
      }
    }
  }

  /** A window of the browser's own, such as a new tab, has no business here; developer tools have. */
  #refuseWindow({ targetId, type, url, openerId }: TargetInfo): void {
    if (type !== 'page' || targetId === this.target || url.startsWith('devtools:')) return
    this.devTools.send('Target.closeTarget', { targetId }).catch(ignoreGone)
    if (openerId === undefined) this.events.strayPage(url)
  }

  #noticePage(method: string, params: Record<string, unknown>): void {
    switch (method) {
      case 'Fetch.requestPaused':
        void this.#answer(params as unknown as PausedRequest)
        return
      case 'Page.frameRequestedNavigation':
      case 'Page.frameStartedNavigating':
        if (params.frameId === this.target) this.#navigating = true
        return
      case 'Page.frameNavigated': {
        const { id, url } = params.frame as { id: string; url: string }
        if (id !== this.target) return
        this.#navigating = false
        this.#arriving = true
        this.#hasAllParts = false
        if (/^(?:about|blob):/.test(url)) this.events.pageMissing()
        return
      }
      case 'Page.frameStoppedLoading':
        if (params.frameId !== this.target) return
        // The user may reload a page that is still arriving. What then stops is not the new load.
        if (!this.#arriving) this.#navigating = false
        else if (!this.#hasAllParts && !this.#navigating) this.events.pageMissing()
        this.#arriving = false
        return
      case 'Page.navigatedWithinDocument':
      case 'Page.frameClearedScheduledNavigation':
        if (params.frameId === this.target) this.#navigating = false
        return
      case 'Page.loadEventFired':
        this.#hasAllParts = true
        // Back would lead to what was shown before this page. The browser refuses while the next one is on its way.
        if (!this.#navigating) this.command('Page.resetNavigationHistory').catch(ignoreGone)
        this.events.loaded()
        return
      case 'Page.javascriptDialogOpening':
        if (params.type === 'beforeunload') this.#answerUnload()
        return
      case 'Runtime.executionContextCreated': {
        const { id, name, auxData } = params.context as ExecutionContext
        if (!name || auxData?.frameId !== this.target) return
        this.#worlds.set(name, id)
        this.events.worldStarted(name)
        // Without a gesture on the page the browser would close the window without a word to us.
        this.command('Runtime.evaluate', { expression: '0', userGesture: true }).catch(ignoreGone)
        return
      }
      case 'Runtime.bindingCalled':
        this.events.message(params.name as string, params.payload as string)
        return
    }
  }

  /** The page objects to every unloading: a new load may go on, a closing window stays. */
  #answerUnload(): void {
    const accept = this.#navigating || this.#loads > 0 || this.#closed
    this.command('Page.handleJavaScriptDialog', { accept }).catch(() => undefined) // Escape answers it too
    if (!accept) this.events.closeAsked()
  }

  async #answer(paused: PausedRequest): Promise<void> {
    const { requestId, request, resourceType, frameId, responseStatusCode } = paused
    if (request.url.startsWith('data:') || responseStatusCode !== undefined) {
      this.command('Fetch.continueRequest', { requestId }).catch(() => undefined)
      return
    }
    const document = resourceType === 'Document' && frameId === this.target
    const answer = await this.events.answer(request.url, { document })
    if ('readAt' in answer) {
      const elsewhere = { requestId, url: answer.readAt, interceptResponse: true }
      this.command('Fetch.continueRequest', elsewhere).catch(() => undefined)
      return
    }
    const { status, headers, body } = answer
    await this.command('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
      body: body && Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
    }).catch(() => undefined) // the page has moved on and wants it no more
  }
}

interface TargetInfo {
  targetId: string
  type: string
  url: string
  openerId?: string // the page that opened it
}

interface PausedRequest {
  requestId: string
  request: { url: string }
  resourceType: string
  frameId: string
  responseStatusCode?: number // the request was sent elsewhere, and has its answer
}

interface ExecutionContext {
  id: number
  name: string
  auxData?: { frameId?: string }
}

/** Explains why no window opened, in the browser's own words: it knows best what this machine lacks. */
function notOpened(program: string, words: string): string {
  const wayOut = /no usable sandbox/i.test(words)
    ? 'This machine forbids its sandbox to ordinary users: allow them to create user namespaces, or ' +
      'install a browser that brings its own sandbox.'
    : 'If another Chrome, Edge or Chromium works here, set KETREL_BROWSER to its program.'
  const said = lastLines(words)
  return `${program} did not open a window that Ketrel can drive. ${said}\n\n${wayOut}`
}

/** The reason stands at the end, before an account of where in its sources the browser was. */
function lastLines(words: string): string {
  const lines = words.replace(/^\[[\w:/.()]+\] ?/gm, '').split('\n')
  const reason = lines.filter((line) => !/^\s*(?:#\d+ .*)?$/.test(line)).slice(-LINES_OF_REASON)
  return reason.length === 0 ? 'It gave no reason.' : `It said:\n${reason.join('\n')}`
}

function goneReason(status: string): GoneReason {
  if (status === 'normal') return 'clean-exit'
  if (status === 'killed' || status === 'oom') return status
  return status.startsWith('launch') ? 'launch-failed' : 'crashed'
}

async function firstPage({ devTools, ended }: Browser): Promise<string> {
  return new Promise((resolve, reject) => {
    void ended.then(() => reject(new BrowserGoneError('The browser ended before it had a window.')))
    devTools.onEvent(({ method, params }) => {
      const info = params.targetInfo as { type: string; targetId: string } | undefined
      if (method === 'Target.targetCreated' && info?.type === 'page') resolve(info.targetId)
    })
    devTools.send('Target.setDiscoverTargets', { discover: true }).catch(reject)
  })
}

async function withTimeout<T>(promise: Promise<T>, milliseconds: number): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const late = new Promise<never>((_resolve, reject) => {
    timer = setTimeout(() => reject(new Error(`no answer in ${milliseconds} ms`)), milliseconds)
  })
  try {
    return await Promise.race([promise, late])
  } finally {
    clearTimeout(timer)
  }
}
