// The arguments with which the browser shows one app window of ours, and nothing that it offers by itself.
import type { WindowBounds } from '../desktop-shell'

export interface BrowserSetup {
  readonly program: string
  readonly profileFolder: string
  readonly firstPage: string
  readonly bounds: WindowBounds
  /** Whether the window is dark while there is no page yet. */
  readonly isDark: boolean
  /** Lets tests attach to the page as well. */
  readonly devToolsPort?: number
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

// From a terminal of an administrator, or in a mode for older programs, it would start itself anew, without our pipe.
const STAYS_ON_WINDOWS = ['--do-not-de-elevate', '--edge-skip-compat-layer-relaunch']

export function browserArguments(
  setup: BrowserSetup,
  platform: NodeJS.Platform,
  { isRoot }: { isRoot: boolean },
): string[] {
  const { x, y, width, height } = setup.bounds
  return [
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
    ...(platform === 'win32' ? STAYS_ON_WINDOWS : []),
    // The browser refuses to run as root otherwise; the second hides its warning bar.
    ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
  ]
}
