// Starts the whole application as a user does, with a data folder of its own, and attaches to its page:
// `const ketrel = await startApplication()`, then `ketrel.page`.
import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { vi } from 'vitest'

const main = fileURLToPath(new URL('../../dist/main.js', import.meta.url))
const PATIENCE_MS = 30_000

export interface RunningApplication {
  /** The one that was attached last. */
  readonly page: Page
  /** After the page died and was loaded anew. */
  attachAgain(): Promise<void>
  readonly process: ChildProcess
  readonly dataFolder: string
  /** What it has written to its terminal so far. */
  output(): string
  /** The exit code, once it has ended by itself. */
  readonly ended: Promise<number | null>
  /** As the user closes it; the data folder stays for another start. */
  quit(): Promise<void>
}

export async function startApplication(
  dataFolder = newDataFolder(),
  env: NodeJS.ProcessEnv = {},
): Promise<RunningApplication> {
  const child = spawn(process.execPath, ['--enable-source-maps', main], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...process.env,
      DISPLAY: await display(),
      KETREL_USER_DATA: dataFolder,
      KETREL_DEVTOOLS_PORT: '0', // any free one
      ...env,
    },
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) {
    stream.on('data', (text: Buffer) => (output += text.toString()))
  }
  const ended = new Promise<number | null>((resolve) => child.once('exit', resolve))
  process.once('exit', () => child.kill())

  const portFile = join(dataFolder, 'window', 'DevToolsActivePort')
  rmSync(portFile, { force: true })
  await until(() => existsSync(portFile) && readFileSync(portFile, 'utf8').includes('\n'))
  const [port] = readFileSync(portFile, 'utf8').split('\n')
  let page = await attach()

  return {
    get page() {
      return page
    },
    async attachAgain() {
      const reloaded = await vi.waitUntil(() => attach().catch(() => undefined), PATIENCE_MS)
      page = reloaded
    },
    process: child,
    dataFolder,
    output: () => output,
    ended,
    async quit() {
      child.kill()
      await ended
    },
  }

  async function attach(): Promise<Page> {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
    const page = browser.contexts()[0]?.pages()[0]
    if (!page) throw new Error('The application has no page.')
    // Without a listener the question about unloading would be answered before the shell hears of it.
    page.on('dialog', () => {})
    await page.waitForFunction(() => 'ketrel' in window)
    return page
  }

  async function until(condition: () => boolean): Promise<void> {
    const deadline = Date.now() + PATIENCE_MS
    while (!condition()) {
      if (child.exitCode !== null || Date.now() > deadline) {
        throw new Error(`The application did not open its window:\n${output}`)
      }
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
  }
}

export function newDataFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'ketrel-data-'))
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  return folder
}

let ownDisplay: Promise<string> | undefined

/** The one that is there, or a virtual one that ends with the tests. */
function display(): Promise<string | undefined> {
  if (process.platform !== 'linux' || process.env.DISPLAY) {
    return Promise.resolve(process.env.DISPLAY)
  }
  ownDisplay ??= new Promise((resolve, reject) => {
    const args = ['-displayfd', '3', '-screen', '0', '1440x900x24', '-nolisten', 'tcp']
    const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
    process.once('exit', () => server.kill())
    server.once('error', reject)
    server.stdio[3]?.once('data', (number: Buffer) => resolve(`:${number.toString().trim()}`))
  })
  return ownDisplay
}
