// Starts the browser with one app window of ours and nothing that a browser offers by itself.
import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { WindowBounds } from '../desktop-shell'
import { DevToolsConnection } from './devtools-connection'

export interface BrowserSetup {
  readonly program: string
  readonly profileFolder: string
  readonly firstPage: string
  readonly bounds: WindowBounds
  /** Lets tests attach to the page as well. */
  readonly devToolsPort?: number
}

export interface Browser {
  readonly devTools: DevToolsConnection
  readonly process: ChildProcess
  readonly ended: Promise<{ exitCode: number | null; signal: NodeJS.Signals | null }>
}

const SWITCHED_OFF = [
  'BackForwardCache', // a page left behind would keep its bridge
  'BackgroundResourceFetch', // with it, modules are compiled anew although their code was kept
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'GlobalMediaControls',
  'AutofillServerCommunication',
  'DesktopPWAsTabStrip',
]

export function startBrowser(setup: BrowserSetup): Browser {
  writePreferences(setup.profileFolder)
  const { x, y, width, height } = setup.bounds
  const args = [
    '--remote-debugging-pipe',
    ...(setup.devToolsPort === undefined ? [] : [`--remote-debugging-port=${setup.devToolsPort}`]),
    `--user-data-dir=${setup.profileFolder}`,
    `--app=${setup.firstPage}`,
    `--window-size=${width},${height}`,
    ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
    '--class=Ketrel',
    '--no-first-run',
    '--no-default-browser-check',
    '--no-pings',
    // A proxy where nobody listens: the browser cannot call its makers, and the way to us, which goes
    // around every proxy, does not wait for the machine's proxy script.
    '--proxy-server=127.0.0.1:1',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-client-side-phishing-detection',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    // A hidden window still has queries to watch.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
    '--disable-backgrounding-occluded-windows',
    // The profile keeps no secrets, so the system need not be asked to unlock any.
    '--password-store=basic',
    '--use-mock-keychain',
    `--disable-features=${SWITCHED_OFF.join(',')}`,
    // The browser refuses to run as root otherwise; the second hides its warning bar.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
  ]
  const child = spawn(setup.program, args, {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl+C in the terminal must reach only us, who then close the window in order.
    detached: process.platform !== 'win32',
  })
  const ended = new Promise<{ exitCode: number | null; signal: NodeJS.Signals | null }>(
    (resolve) => {
      child.on('exit', (exitCode, signal) => resolve({ exitCode, signal }))
      child.on('error', () => resolve({ exitCode: null, signal: null }))
    },
  )
  const devTools = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  void ended.then(() => devTools.close())
  return { devTools, process: child, ended }
}

/** Only for a new profile: later the browser keeps this file itself. */
function writePreferences(profileFolder: string): void {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  if (existsSync(file)) return
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const preferences = {
    autofill: { credit_card_enabled: false, profile_enabled: false },
    browser: { enable_spellchecking: false, has_seen_welcome_page: true },
    credentials_enable_service: false,
    download: { prompt_for_download: false },
    profile: { password_manager_enabled: false },
    search: { suggest_enabled: false },
    session: { restore_on_startup: 5 },
    translate: { enabled: false },
  }
  writeFileSync(file, JSON.stringify(preferences))
}
