// Puts the shell together: an installed browser shows the window, a script of ours in its page draws
// menu and questions, and plain Node does the rest.
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { SHELL_BINDING, SHELL_WORLD } from '../shared/shell/ui-messages'
import { findBrowser } from './browser/find-browser'
import type { DesktopShell } from './desktop-shell'
import { dialogFolders } from './dialogs/dialog-folders'
import { servePickedFiles } from './dialogs/picked-files'
import { RecentFolders } from './dialogs/recent-folders'
import { ShellUi } from './dialogs/shell-ui'
import { files } from './files/in-file-process'
import { runMenuRole } from './run-menu-role'
import { setShellLog, type ShellLog } from './shell-log'
import { startHelper } from './system/helper-process'
import { InstanceLock, type Launch } from './system/instance-lock'
import { SystemKeychain } from './system/keychain'
import { builtFolder, readShellFacts, usualDataFolder } from './system/shell-facts'
import { startDetached } from './system/start-detached'
import { systemActions } from './system/system-actions'
import { userFolders } from './system/user-folders'
import { RequestTable } from './window/page-requests'
import { Stage } from './window/stage'

/**
 * Only the failed start has this limit. An ordinary quit waits for its handlers however long they
 * take.
 */
const END_WITHIN_MS = 5000

/**
 * The stage, the dialogs and the shell refer to each other, so they are joined by arrow functions
 * that look up `stage`, `ui` and `shell` only when called. Reading one of these constants directly
 * before its declaration has run would throw.
 */
export function createDesktopShell(log: ShellLog): DesktopShell {
  setShellLog(log)
  // Handed on as `() => dataFolder`, so a path set later through `useDataFolder` reaches the
  // facts, the lock, the keychain, the recent folders and the stage. A copy of the value taken
  // here would stay at the usual folder.
  let dataFolder = usualDataFolder()
  let refusedLaunch: Launch | undefined
  let leaving = false
  // Holds the one run of the quit handlers. A second way out, such as a signal during a quit,
  // waits for the same promise and does not run them twice.
  let quitHandlersRun: Promise<void> | undefined
  const secondLaunch: ((args: string[], workingFolder: string) => void)[] = []
  const earlyLaunches: Launch[] = [] // while the application still starts
  const allClosed: (() => void)[] = []
  const quitHandlers: (() => void | Promise<void>)[] = []

  const folders = userFolders()
  const facts = readShellFacts({
    dataFolder: () => dataFolder,
    documentsFolder: folders.documents,
    browserVersion: () => stage.browserVersion,
  })
  const system = systemActions(facts)
  // Needs both an unpackaged build and the port variable, so a packaged application ignores the
  // variable and never accepts a weak key store by this route.
  const testing = !facts.packaged && process.env.KETREL_DEVTOOLS_PORT !== undefined
  const requests = new RequestTable()
  const recentFolders = new RecentFolders(() => dataFolder)
  const keychain = new SystemKeychain({
    dataFolder: () => dataFolder,
    platform: facts.platform,
    acceptWeakStore: testing && process.env.KETREL_KEYCHAIN !== 'ask',
  })
  const lock = new InstanceLock(
    () => dataFolder,
    (launch) => {
      const { args, workingFolder } = launch
      // Before the first listener exists the launch is queued and the loop below has nothing to
      // call. Afterwards it goes straight to the listeners, so no launch is told twice.
      if (secondLaunch.length === 0) earlyLaunches.push(launch)
      for (const listener of secondLaunch) listener(args, workingFolder)
    },
  )

  // While this constructor runs, `ui` is not yet initialised, so these callbacks may be called
  // only after it has returned.
  const stage: Stage = new Stage(
    {
      findBrowser: () => findBrowser(process.env, process.platform),
      dataFolder: () => dataFolder,
      platform: facts.platform,
      devToolsPort: testing ? Number(process.env.KETREL_DEVTOOLS_PORT) : undefined,
      uiScript: () => ({
        world: SHELL_WORLD,
        binding: SHELL_BINDING,
        source: readFileSync(join(builtFolder, 'shell.js'), 'utf8'),
      }),
      requests,
    },
    {
      uiMessage: (text) => ui.receive(text),
      uiGone: () => ui.forgetPage(),
      questionsLost: () => ui.dismissAll(),
      closed: () => {
        // During a quit the window closes as part of `runQuitHandlers`, so the listeners for a
        // closed last window are not told then.
        if (!leaving) for (const listener of allClosed) listener()
        if (leaving) lock.hearNoMore() // the browser may take seconds to end
      },
      closedAtStart: () => {
        ui.forgetQuestions() // an answer would let the start go on
        void quit({ force: true })
      },
      downloaded: (file, name) => void keepDownload(file, name),
      unusable: (error) => void endWithoutWindow(error),
    },
  )
  const ui: ShellUi = new ShellUi({
    folders: dialogFolders(folders, () => recentFolders.list()),
    recentFolders,
    documentsFolder: () => folders.documents,
    showsWorkbench: () => stage.showsWorkbench,
    needPage: () => stage.needPage(),
    tell: (message) => void stage.tellUi(message),
    idle: () => stage.questionsAnswered(),
    chooseMenuItem: (item) => {
      if (item.kind === 'command') item.choose()
      else if (item.kind === 'role') {
        runMenuRole(item.role, { window: stage.window, quit: shell.quit, tellAbout })
      }
    },
  })

  const lendFile = servePickedFiles(requests, ui)

  async function keepDownload(file: string, suggestedPath: string): Promise<void> {
    // The download already lies in a file of its own. A chosen path moves it there, and a
    // dismissed dialog gives undefined and moves nothing.
    const path = await ui.chooseSave({ suggestedPath })
    try {
      if (path !== undefined) await files.moveFileTo(path, file)
    } catch (error) {
      await ui.tellError('The file was not saved', (error as Error).message)
    } finally {
      // Runs after a move, a failure and a dismissal alike. `force` keeps it quiet when the move
      // has already taken the file away.
      rmSync(file, { force: true })
    }
  }

  function tellAbout(): void {
    const text = `Version ${facts.appVersion}`
    void ui.ask({ title: 'Ketrel', text, buttons: ['OK'], defaultButton: 0, dismissButton: 0 })
  }

  /** `force` when nobody is there to answer: the machine shuts down, or the terminal was closed. */
  async function quit({ force }: { force: boolean }): Promise<void> {
    // Stands before the check of `leaving`, and does something only when the last claim of the
    // data folder failed: the process that holds the folder then gets this launch.
    if (refusedLaunch) await lock.handOver(refusedLaunch)
    // A second ordinary quit is dropped while the first still asks or ends. A forced one goes on,
    // so SIGTERM ends the process even while the close guard waits for an answer.
    if (leaving && !force) return
    leaving = true
    if (!force && !(await stage.askToClose())) {
      // The guard said no. Without this reset every later ordinary quit would return at the check
      // above.
      leaving = false
      return
    }
    quitHandlersRun ??= runQuitHandlers()
    await quitHandlersRun
    process.exit(0)
  }

  /** Runs the quit handlers and ends. Without them, the next start would report a crash. */
  async function endWithoutWindow(error: Error): Promise<void> {
    log.error('[ketrel]', error.message)
    system.tellFailedStart(error.message)
    leaving = true
    quitHandlersRun ??= runQuitHandlers()
    // A handler that hangs delays the end by 5000 ms at most. The status 1 tells the caller that
    // the start failed.
    await Promise.race([quitHandlersRun, pause(END_WITHIN_MS)])
    process.exit(1)
  }

  async function runQuitHandlers(): Promise<void> {
    // Launches stop being heard first and the lock is released last, so the data folder stays
    // claimed while handlers may still write to it.
    lock.hearNoMore()
    await stage.close()
    for (const handler of quitHandlers) {
      // Handlers run one after another. One that fails is logged, and those after it still get
      // their turn.
      try {
        await handler()
      } catch (error) {
        log.error('[ketrel] while quitting:', error)
      }
    }
    lock.release()
  }

  // Listening to a signal replaces Node's own ending of the process, so from here on it ends
  // through `quit`.
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.on(signal, () => void quit({ force: true }))
  }

  const shell: DesktopShell = {
    facts,
    requests,
    keychain,
    dialogs: ui,
    system,
    useDataFolder: (path) => {
      dataFolder = path
    },
    claimDataFolder: () => {
      const claimed = lock.claim()
      // The first two entries of `argv` are the runtime and the script: `node main.js a.sql`
      // leaves `['a.sql']`. A later claim that succeeds clears the refused launch again.
      const launch = { args: process.argv.slice(2), workingFolder: process.cwd() }
      refusedLaunch = claimed ? undefined : launch
      return claimed
    },
    holderMayEnd: () => lock.isHolderDeaf,
    ready: async () => {
      stage.prepare()
      await keychain.open()
    },
    confinePages: (rules) => {
      stage.rules = rules
    },
    openWindow: (setup) => stage.openWindow(setup),
    installMenu: (menu) => ui.showMenu(menu),
    startHelper,
    lendFile,
    onSecondLaunch: (listener) => {
      secondLaunch.push(listener)
      // `splice(0)` empties the queue as it hands it out, so the first listener gets the early
      // launches and later ones do not.
      for (const { args, workingFolder } of earlyLaunches.splice(0)) listener(args, workingFolder)
    },
    onAllWindowsClosed: (listener) => void allClosed.push(listener),
    onQuit: (handler) => void quitHandlers.push(handler),
    quit: () => void quit({ force: false }),
    exitNow: (status) => process.exit(status),
    startAgain: async (program) => {
      lock.release() // the new process may be there before this one has ended
      // A given program starts without arguments. Otherwise the same runtime starts with its own
      // flags and the program path.
      const [command, ...args] = program
        ? [program]
        : [process.execPath, ...process.execArgv, facts.programPath] // what we were to open is open
      await startDetached(command, args)
    },
  }
  return shell
}
