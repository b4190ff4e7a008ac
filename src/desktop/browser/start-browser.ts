// Starts the browser with one app window of ours and nothing that a browser offers by itself.
import type { ChildProcess } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { startProgram } from '../files/start-program'
import { browserArguments, type BrowserSetup } from './browser-arguments'
import { DevToolsConnection } from './devtools-connection'

export interface Browser {
  readonly devTools: DevToolsConnection
  readonly process: ChildProcess
  readonly ended: Promise<{ exitCode: number | null; signal: NodeJS.Signals | null }>
  /** What it last wrote to its terminal: why it would not start, for example. */
  lastWords(): string
}

const MOST_WORDS = 2000

export function startBrowser(setup: BrowserSetup): Browser {
  writePreferences(setup)
  const args = browserArguments(setup, process.platform, { isRoot: process.getuid?.() === 0 })
  const child = startProgram(setup.program, args, {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // On a light Linux desktop, a dark window would open white: its first ground comes from the desktop's theme.
    ...(setup.isDark && { env: { GTK_THEME: 'Adwaita:dark', ...process.env } }),
    // Ctrl+C in the terminal must reach only us, who then close the window in order.
    detached: process.platform !== 'win32',
  })
  const ended = new Promise<{ exitCode: number | null; signal: NodeJS.Signals | null }>(
    (resolve) => {
      child.on('exit', (exitCode, signal) => resolve({ exitCode, signal }))
      child.on('error', () => resolve({ exitCode: null, signal: null }))
    },
  )
  let words = ''
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    words = (words + text).slice(-MOST_WORDS)
  })
  const devTools = new DevToolsConnection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  void ended.then(() => devTools.close())
  return { devTools, process: child, ended, lastWords: () => words.trim() }
}

const FIRST_PREFERENCES = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  browser: { enable_spellchecking: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  download: { prompt_for_download: false },
  profile: { password_manager_enabled: false },
  search: { suggest_enabled: false },
  session: { restore_on_startup: 5 },
  translate: { enabled: false },
}

/** The browser keeps this file itself while it runs; between two runs only the theme may have changed. */
function writePreferences({ profileFolder, isDark }: BrowserSetup): void {
  const folder = join(profileFolder, 'Default')
  const file = join(folder, 'Preferences')
  const kept = readPreferences(file)
  const before = kept ?? FIRST_PREFERENCES
  const colorScheme = isDark ? 2 : 1
  if (kept?.browser?.theme?.color_scheme2 === colorScheme) return
  const preferences = {
    ...before,
    browser: { ...before.browser, theme: { color_scheme2: colorScheme } },
    extensions: { ...kept?.extensions, theme: { system_theme: 0 } }, // otherwise the desktop's theme would be used
  }
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  writeFileSync(file, JSON.stringify(preferences))
}

interface KeptPreferences {
  readonly browser?: { readonly theme?: { readonly color_scheme2?: number } }
  readonly extensions?: object
}

function readPreferences(file: string): KeptPreferences | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as KeptPreferences
  } catch {
    return undefined // a new profile
  }
}
