// What the application asks of the machine's desktop: one window, its menu, dialogs, secrets and
// helper processes. The rest of the application knows only this interface, not what draws the window.
import type { MessageQuestion, OpenFileQuestion, SaveFileQuestion } from '../shared/shell/questions'
import type { PickedFile } from '../shared/bridge/page-hooks'
import type { SendRowsAhead } from '../shared/results/packed-rows'
import type { MenuBar } from './menu'

export interface DesktopShell {
  readonly facts: ShellFacts
  readonly requests: PageRequests
  readonly dialogs: ShellDialogs
  readonly keychain: Keychain
  readonly system: SystemActions

  /** Sets the folder for everything of this profile. To be called before `claimDataFolder`. */
  useDataFolder(path: string): void
  /** The instance lock of the data folder, at once; false when another process holds it. */
  claimDataFolder(): boolean
  /** Whether the process that holds the data folder may be about to end. It hears of no launch then. */
  holderMayEnd(): boolean
  /**
   * Resolves when the window is on its way and the keychain's key is in memory. A machine that can show
   * no window ends the process with status 1.
   */
  ready(): Promise<void>
  /** The lockdown of every page opened from now on. */
  confinePages(rules: PageRules): void
  openWindow(setup: WindowSetup): ShellWindow
  installMenu(menu: MenuBar): void
  startHelper(script: string, name: string): HelperProcess

  /** Lets the page read and write a file that the user chose, but not with its own pickers. */
  lendFile(path: string): PickedFile

  /**
   * A second launch of the same profile, with its arguments and working folder. The system also starts us anew to hand
   * over a `ketrel://` link.
   */
  onSecondLaunch(listener: (args: string[], workingFolder: string) => void): void
  /** The last window has closed. */
  onAllWindowsClosed(listener: () => void): void
  /** Handlers run in the order added, once, when the application quits. */
  onQuit(handler: () => void | Promise<void>): void

  /** Asks the window's close guard, runs the quit handlers and ends. */
  quit(): void
  /** Ends at once and runs no handler. */
  exitNow(status: number): never
  /**
   * Starts the application again, as a process of its own; the caller ends this one. Rejects when the
   * program cannot be started or fails at once.
   */
  startAgain(program?: string): Promise<void>
}

export interface ShellFacts {
  readonly appVersion: string
  readonly shellVersion: string // the browser's product and version
  readonly browserVersion: string
  readonly runtimeVersion: string
  readonly platform: 'darwin' | 'win32' | 'linux'
  readonly packaged: boolean
  readonly dataFolder: string
  readonly resourcesFolder: string
  readonly appFolder: string
  readonly documentsFolder: string
  readonly programPath: string
  readonly locale: string
  readonly accountName: string
  /** Where the sources are published, as package.json tells; absent for a build without such a place. */
  readonly projectPage?: string
}

/** Who sent a message: the address of the frame, and the window it belongs to. */
export interface PageSender {
  readonly url: string
  readonly window: ShellWindow
  /** Sends parts of a result before the answer, which then leaves them out. */
  readonly sendRowsAhead: SendRowsAhead
}

export type RequestHandler = (sender: PageSender, ...args: unknown[]) => unknown

export interface PageRequests {
  /** One handler a channel; what it returns or throws is the answer. */
  handle(channel: string, handler: RequestHandler): void
  /** One-way messages of a page. */
  on(channel: string, listener: (sender: PageSender, ...args: unknown[]) => void): void
}

export interface PageRules {
  /** May this address load as a page of the window? */
  isAppUrl(url: string): boolean
  /** A link or new window that was refused as a page. */
  openOutside(url: string): void
  /** Web permissions by the names that browsers use, such as `clipboard-sanitized-write`. */
  readonly grantedPermissions: readonly string[]
}

export interface WindowBounds {
  x?: number
  y?: number
  width: number
  height: number
}

export interface WindowSetup {
  readonly bounds: WindowBounds
  readonly minimumSize: { width: number; height: number }
  readonly background: string
  readonly icon?: string
  /** The page that is shown: the packaged file, or the address of a development server. */
  readonly page: { file: string; devUrl?: string }
  /** The script that runs before the page's own scripts. */
  readonly bridgeScript: string
}

export type GoneReason = 'clean-exit' | 'crashed' | 'killed' | 'oom' | 'launch-failed'

export interface ShellWindow {
  readonly isDestroyed: boolean
  readonly isFocused: boolean
  readonly state: 'normal' | 'maximized' | 'minimized' | 'fullscreen'
  readonly bounds: WindowBounds
  push(channel: string, ...payload: [] | [unknown]): void
  setBackground(color: string): void
  minimize(): void
  toggleMaximize(): void
  toggleFullScreen(): void
  /** Restores, shows and focuses. */
  comeForward(): void
  /** Asks the close guard first. */
  close(): void
  /** Asks the reload guard first. */
  askToReload(): void
  /** Without asking. */
  reload(): void
  toggleDeveloperTools(): void
  /** Runs an editing command on whatever has the focus. Pastes only right after a press of the user. */
  edit(command: 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'delete' | 'selectAll'): void

  onBoundsChanged(listener: () => void): void
  onMaximizedChanged(listener: (maximized: boolean) => void): void
  /** The main frame begins to load a page anew. */
  onNavigation(listener: () => void): void
  onPageGone(listener: (reason: GoneReason, exitCode: number) => void): void
  /** Decides whether a close that the user asked for may happen; further ones wait meanwhile. */
  guardClose(guard: () => boolean | Promise<boolean>): void
  /** Decides whether a reload that the user asked for may happen; further ones wait meanwhile. */
  guardReload(guard: () => boolean | Promise<boolean>): void
  onClosed(listener: () => void): void
}

export interface ShellDialogs {
  /** The chosen paths; empty when dismissed. */
  chooseOpen(question: OpenFileQuestion): Promise<string[]>
  chooseSave(question: SaveFileQuestion): Promise<string | undefined>
  /** The index of the chosen button. Works before any window exists. */
  ask(question: MessageQuestion): Promise<number>
  tellError(title: string, text: string): Promise<void>
}

export interface Keychain {
  readonly available: boolean
  /** `basic_text` on Linux when secrets would only be weakly protected. */
  readonly backend: string
  /** Whether a keyring answers, but has no place yet where it could keep our key. */
  readonly isKeyringEmpty: boolean
  encrypt(text: string): Uint8Array
  decrypt(bytes: Uint8Array): string
  /**
   * Whether the text was encrypted without a keyring, although there is one now. Encrypting it again
   * protects it better.
   */
  isWeak(bytes: Uint8Array): boolean
}

export interface SystemActions {
  openExternal(url: string): void
  showInFolder(path: string): void
  notify(title: string, text: string): void
  /** Says on the screen why Ketrel does not start. Works without a window of ours, and when we end at once. */
  tellFailedStart(reason: string): void
  registerLinkScheme(scheme: string): void
}

export interface HelperProcess {
  send(message: unknown): void
  onMessage(listener: (message: unknown) => void): void
  onOutput(listener: (stream: 'out' | 'err', text: string) => void): void
  onExit(listener: (exitCode: number | undefined) => void): void
  /** Ends it, or leaves it behind when the system holds it. `onExit` hears of both. */
  kill(): void
}
