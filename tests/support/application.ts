// Starts the whole application as a user does, with a data folder of its own, and attaches to its page:
// `const app = await startApplication()`, then `app.page`.
import { spawn, spawnSync, type ChildProcess } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Locator, type Page } from 'playwright-core'
import { applicationEnvironment } from './application-environment'
import { atEnd } from './at-end'
import { startDisplay, type Display } from './display'

const built = process.env.KETREL_DIST ?? 'dist' // as scripts/build.mjs reads it
const main = fileURLToPath(new URL(`../../${built}/main.js`, import.meta.url))
const PATIENCE_MS = 60_000
const QUIT_PATIENCE_MS = 10_000

/** The shell's own blank page shows the questions that come before the workbench or after its death. */
type ExpectedPage = 'workbench' | 'question'

export interface RunningApplication {
  /** The one that was attached last. */
  readonly page: Page
  /** Attaches to the new page, after the old one or the whole browser has died. */
  attachAgain(expected?: ExpectedPage): Promise<void>
  readonly process: ChildProcess
  readonly dataFolder: string
  /** What it has written to its terminal so far. */
  output(): string
  /** The exit code, once it has ended by itself. */
  readonly ended: Promise<number | null>
  /** Closes the application as the user does. Its data folder stays for another start. */
  quit(): Promise<void>
  /** Real keys, which reach the browser and the window manager as well: 'ctrl+w', 'Tab', 'alt+F4'. */
  pressKeys(...keys: string[]): Promise<void>
}

export async function startApplication(
  dataFolder = newDataFolder(),
  env: NodeJS.ProcessEnv = {},
  first: ExpectedPage = 'workbench',
  args: string[] = [],
): Promise<RunningApplication> {
  const portFile = join(dataFolder, 'window', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  const app = await launch(dataFolder, { KETREL_DEVTOOLS_PORT: '0', ...env }, args) // 0: any free one
  let page = await attach(first)

  return {
    get page() {
      return page
    },
    async attachAgain(expected = 'workbench') {
      page = await attach(expected)
    },
    process: app.process,
    dataFolder,
    output: app.output,
    ended: app.ended,
    async quit() {
      app.process.kill()
      await app.ended
    },
    pressKeys,
  }

  /** The window may be on its way, or on its way back. */
  async function attach(expected: ExpectedPage): Promise<Page> {
    const deadline = Date.now() + PATIENCE_MS
    for (;;) {
      const found = existsSync(portFile) && (await attachOnce(expected).catch(() => undefined))
      if (found) return found
      if (app.process.exitCode !== null || Date.now() > deadline) {
        throw new Error(`The application did not open its window:\n${app.output()}`)
      }
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
  }

  async function attachOnce(expected: ExpectedPage): Promise<Page> {
    const [port] = readFileSync(portFile, 'utf8').split('\n') // another one after each start
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    try {
      const page = browser.contexts()[0]?.pages()[0]
      if (!page) throw new Error('The window is not there yet.')
      // Without a listener the question about unloading would be answered before the shell hears of it.
      page.on('dialog', () => {})
      // Playwright has sent downloads to a folder of its own.
      const devTools = await browser.newBrowserCDPSession()
      await devTools.send('Browser.setDownloadBehavior', {
        behavior: 'allowAndName',
        downloadPath: join(dataFolder, 'window', 'downloads'),
      })
      const isShown = (expected: ExpectedPage) =>
        expected === 'workbench'
          ? 'ketrel' in window
          : document.activeElement?.localName === 'ketrel-shell'
      await page.waitForFunction(isShown, expected, { timeout: 5_000 })
      clickLikeHand(page)
      return page
    } catch (error) {
      await browser.close() // only the connection, which would go on answering questions
      throw error
    }
  }
}

let clicksLikeHand = false

/**
 * Lets the pointer come from elsewhere to each click, as a hand brings it. Playwright's may rest already where a
 * button comes up, and would press it before anybody could have read it, which the window refuses.
 */
function clickLikeHand(page: Page): void {
  if (clicksLikeHand) return
  clicksLikeHand = true
  const locators = Object.getPrototypeOf(page.locator('html')) as Locator
  const { click } = locators
  locators.click = async function (this: Locator, options) {
    await this.waitFor({ timeout: options?.timeout }) // a hand sets out once it sees where to
    await this.evaluate(async (element) => {
      // Rows that have just come are read first.
      if (element.closest('[role="row"]')) await new Promise((read) => setTimeout(read, 150))
      window.dispatchEvent(new PointerEvent('pointermove', { clientX: -99, clientY: -99 }))
    })
    await click.call(this, options)
  }
}

/** Without waiting for a window: for starts that end by themselves, or that ask something first. */
export async function launch(
  dataFolder: string,
  env: NodeJS.ProcessEnv = {},
  args: string[] = [],
  [program, ...before]: readonly [string, ...string[]] = [process.execPath, main],
) {
  if (!existsSync(main)) throw new Error('Build the application first: npm run build')
  const child = spawn(program, [...before, ...args], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...applicationEnvironment(dataFolder),
      DISPLAY: (await display()).name,
      ...env,
    },
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (text: Buffer) => (output += text.toString()))
  }
  const ended = new Promise<number | null>((resolve) => child.once('close', resolve))
  atEnd(async () => {
    child.kill()
    const lastResort = setTimeout(() => child.kill('SIGKILL'), QUIT_PATIENCE_MS)
    await ended
    clearTimeout(lastResort)
  })
  return { process: child, output: () => output, ended }
}

export function newDataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-data-'))
  atEnd(() => rmSync(folder, { recursive: true, force: true, maxRetries: 20 }))
  return folder
}

let ownDisplay: Promise<Display> | undefined

/** One for all applications of a test file; it ends with the tests. */
function display(): Promise<Display> {
  ownDisplay ??= startDisplay()
  return ownDisplay
}

export async function pressKeys(...keys: string[]): Promise<void> {
  const window = ['search', '--onlyvisible', '--class', 'Ketrel', 'windowactivate', '--sync']
  await onDisplay(...window, 'key', '--clearmodifiers', ...keys)
}

/**
 * Runs commands of xdotool, which presses keys and moves the pointer on the display, and returns its
 * answer.
 */
export async function onDisplay(...commands: string[]): Promise<string> {
  const env = { ...process.env, DISPLAY: (await display()).name }
  const run = spawnSync('xdotool', commands, { env, encoding: 'utf8' })
  if (run.status !== 0) throw new Error(`xdotool failed: ${run.error ?? run.stderr}`)
  return run.stdout.trim()
}
