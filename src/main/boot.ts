// The order in which the application comes up, and in which it goes down. Each step may rely on the
// ones before it.

import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { errorText } from '../shared/errors/error-text'
import type { DesktopShell } from '../desktop/desktop-shell'
import type { WorkerEvent } from '../shared/protocol/worker-response'
import { cancelAllAiChats } from './ai/actions/running-chats'
import { removeLeftOverRunFiles } from './ai/agents/agent-folder'
import { closeCodingAgents, runCliChat } from './ai/agents/run-cli-chat'
import { setAiToolExecutor } from './ai/chat/execute-tool-call'
import { setCliChatRunner } from './ai/chat/pump-cli'
import { createAiToolExecutor } from './ai/tools/tool-executor'
import type { AppContext } from './app-context'
import type { PushToPage } from './push-to-page'
import { scanInThread } from './backup/scan-in-thread'
import { removeLeftOverTlsFolders } from './backup/tls-files'
import { cancelAllJobs } from './backup/tool-jobs'
import { createConnectionServices } from './connections/create-connection-services'
import { HostKeyQuestions } from './connections/host-key-questions'
import { allHandlers } from './handlers/all-handlers'
import { removeOldAuditRows } from './handlers/audit-handlers'
import { acceptDroppedFiles } from './handlers/data-file-handlers'
import { acceptJournals } from './handlers/recovery-handlers'
import { registerHandlers } from './handlers/register-handlers'
import { LaunchRouter } from './launch/launch-router'
import { logger } from './log/logger'
import { createMcpHost } from './mcp/mcp-host'
import { RecoveryRuntime } from './recovery/recovery-runtime'
import { TabCopies } from './recovery/tab-copies'
import { DatabaseSession } from './session/database-session'
import { createIsolatedSessions } from './session/isolated-sessions'
import { buildAppMenu } from './menu/app-menu'
import { openStore } from './store/open-store'
import type { Store } from './store/store'
import { createUpdater } from './updates/create-updater'
import { continuesAfterUpdate } from './updates/restart-marker'
import { pageRules } from './window/app-page'
import { MainWindow } from './window/main-window'
import { WorkerSupervisor } from './worker/worker-supervisor'
import { RecentWorkspaces } from './workspace/recent-workspaces'
import { withWorkspaceProfiles } from './workspace/with-workspace-profiles'
import { WorkspaceService } from './workspace/workspace-service'

/** Everything that was built lies beside this script. */
const builtFolder = dirname(fileURLToPath(import.meta.url))

/**
 * The longest that quitting waits for the database session to end, before the tunnels and the
 * worker are closed regardless.
 */
const SESSION_END_MS = 3_000

/** Starts the application. Called once, when the shell is ready. */
export async function bootMainProcess(shell: DesktopShell): Promise<void> {
  const worker = new WorkerSupervisor((entry) => shell.startHelper(entry, 'ketrel-db-worker'))
  const workerReady = worker.start(join(builtFolder, 'worker.js')) // starts early, as it takes a while
  // A start that fails while the store is still being opened would otherwise count as an unhandled
  // rejection. The promise itself stays rejected, so `await workerReady` still throws the error.
  workerReady.catch(() => {}) // awaited below
  const recovery = beginRecovery(shell)
  const { facts } = shell
  const tabCopies = new TabCopies(facts.dataFolder, (message) => logger.warn('[ketrel]', message))
  // A packaged application ignores the variable, so its window cannot be pointed at another page
  // from the environment.
  const devUrl = facts.packaged ? undefined : process.env.KETREL_DEV_URL
  const page = { file: join(builtFolder, 'workbench/index.html'), ...(devUrl && { devUrl }) }
  // The same rules confine the pages here and tell `registerHandlers` further down which addresses
  // belong to the application, so that both go by one definition.
  const rules = pageRules(shell.system, page)
  shell.confinePages(rules)
  logger.info('[ketrel] app ready, version', facts.appVersion)

  const opened = await openStoreOrTell(shell)
  // The service gets the bare vault, because the vault that `withWorkspaceProfiles` makes below
  // needs the service itself. What comes later takes `store`, with the wrapped vault.
  const workspace = new WorkspaceService({
    secrets: opened.vault,
    // `push` is declared further down, together with the window. A change that is announced before
    // that line has run would throw a ReferenceError, so no workspace may be opened earlier.
    onChange: (snapshot) => push('ketrel:workspace:changed', snapshot),
  })
  const recentWorkspaces = new RecentWorkspaces(join(facts.dataFolder, 'recent-workspaces.json'))
  const store = { ...opened, vault: withWorkspaceProfiles(opened.vault, workspace) }
  const { vault, settings, history } = store
  // Neither this check nor the migration after it may keep the application from starting: a
  // failure is logged, and the start goes on.
  await vault.confirmWeakSecretStorage().catch((error: unknown) => {
    logger.error('[ketrel] vault: keyring check failed:', error)
  })
  try {
    vault.migrateLingeringPlaintextSecrets()
  } catch (error) {
    logger.error('[ketrel] vault: re-migration of plaintext secrets failed:', error)
  }

  // If the worker could not start, the boot ends here with its error, before any window is made.
  await workerReady

  // Set when the window closes, and awaited at quit. It stays undefined if the window was never
  // closed.
  let sessionEnd: Promise<void> | undefined
  // The callbacks use `launches` and `session`, which are declared below, so none of them may run
  // before those lines. `mainWindow.open()` therefore comes only after both exist.
  const mainWindow = new MainWindow({
    shell,
    settings,
    page,
    bridgeScript: readFileSync(join(builtFolder, 'bridge.js'), 'utf8'),
    pageReloads: () => {
      cancelAllAiChats()
      launches.pageGone()
    },
    // Unlike a reload, the death of the page is also told to the recovery.
    pageDied: () => {
      cancelAllAiChats()
      launches.pageGone()
      recovery.pageDied()
    },
    // The end of the session is only begun here. The promise is kept, so that the quit can give it
    // time.
    closed: (how) => {
      cancelAllAiChats()
      launches.pageGone()
      recovery.windowClosed(how)
      sessionEnd = session.end()
    },
  })
  const { push } = mainWindow
  const launches = new LaunchRouter({
    shell,
    push,
    // Remembers the root that `open` returns, not the path that was given. If opening throws,
    // nothing is added to the list.
    openWorkspace: async (path) => {
      recentWorkspaces.add((await workspace.open(path)).root)
    },
  })
  const hostKeys = new HostKeyQuestions(mainWindow)
  const connections = createConnectionServices({ settings, vault, askHostKey: hostKeys.ask })
  const session = new DatabaseSession({ worker, settings, vault, connections, push })
  // The end of a session is for `session` alone and does not go to the page from here. This branch
  // also narrows the type to what `forwardEvent` accepts.
  worker.setBroadcastHandler((event) => {
    if (event.kind === 'sessionEnded') session.noteEnd(event)
    else forwardEvent(event, push)
  })
  worker.setCrashHandler(() => session.forget())
  setAiToolExecutor(createAiToolExecutor({ session, settings }))
  // Done before the runner is set, so that no chat started through it can have files there yet.
  removeLeftOverRunFiles(facts.dataFolder)
  setCliChatRunner(runCliChat)

  // `callWorker` is handed on as a bare function, so it has to be bound, or it would lose its
  // session.
  const isolated = createIsolatedSessions({
    resolveConfig: vault.getFullConnection,
    settings,
    vault,
    history,
    connections,
    callWorker: session.callWorker.bind(session),
  })
  // Spreading `store` puts the wrapped vault here, so the handlers see the workspace's profiles
  // too.
  const app: AppContext = {
    ...store,
    shell,
    mainWindow,
    push,
    session,
    recovery,
    tabCopies,
    connections,
    hostKeys,
    isolated,
    workspace,
    recentWorkspaces,
    launches,
    scanScript: scanInThread(join(builtFolder, 'scan-thread.js')),
    mcp: createMcpHost({ ...store, shell, mainWindow, push, session, isolated }),
    updater: createUpdater({
      shell,
      mainWindow,
      push,
      // Functions rather than values: the session and the workspace change while the application
      // runs, and the updater has to see those of the moment when it asks.
      activeConnectionId: () => session.retainedSession?.id ?? null,
      workspace: {
        root: () => workspace.root ?? null,
        reopen: (root) => reopenWorkspace(workspace, recentWorkspaces, root),
      },
    }),
  }

  // From here on nothing waits, so that every handler is there before the page's first request.
  mainWindow.open()
  buildAppMenu(shell, push)
  registerHandlers(shell.requests, allHandlers(app), rules.isAppUrl)
  acceptDroppedFiles(app)
  acceptJournals(app)
  removeOldAuditRows(app.audit)
  void removeLeftOverTlsFolders()
  void app.mcp.reapply()
  app.updater.start()

  // A link scheme is registered for the user's whole system, so an unpackaged run does it only
  // when the variable is exactly `1`.
  if (facts.packaged || process.env.KETREL_REGISTER_PROTOCOL === '1') {
    shell.system.registerLinkScheme('ketrel')
  }
  void launches.handleArguments(process.argv.slice(2), process.cwd())
  // The arguments come with the working folder of the second launch, since relative paths among
  // them refer to that one and not to this process's.
  shell.onSecondLaunch((args, workingFolder) => {
    mainWindow.current?.comeForward()
    void launches.handleArguments(args, workingFolder)
  })
  // There is no exception for macOS, where applications often stay open without a window.
  shell.onAllWindowsClosed(() => shell.quit())
  // The order of these calls is the order of the shutdown. Whatever may still use the worker or
  // the store has to be registered before the step that closes them.
  shell.onQuit(cancelAllAiChats)
  shell.onQuit(closeCodingAgents)
  // May take up to 6 seconds: the programs get SIGINT at once, SIGKILL after 5 seconds, and one
  // more second to be gone.
  shell.onQuit(cancelAllJobs)
  shell.onQuit(() => app.mcp.stop())
  shell.onQuit(() => tabCopies.settled())
  shell.onQuit(async () => {
    // With no session end under way, `sessionEnd` is undefined and the race is over at once.
    // Otherwise it waits for 3 seconds at most. The tunnels come next, as the session may run
    // through one, then the worker, and the store last.
    await Promise.race([sessionEnd, pause(SESSION_END_MS)])
    connections.tunnels.closeAllTunnels()
    worker.stop()
    store.close()
  })
  shell.onQuit(() => app.updater.installAtQuit()) // the last one: it replaces what the others use
}

/**
 * Starts the recovery of unsaved work. It is also the first to end at quit: what is lost
 * after that, the user has given up.
 */
function beginRecovery(shell: DesktopShell): RecoveryRuntime {
  const { dataFolder, appVersion: version } = shell.facts
  const recovery = new RecoveryRuntime(dataFolder, (message) => logger.warn('[ketrel]', message))
  // One reading of the clock serves both the restart marker and the record of the new run.
  const now = Date.now()
  const updateRestart = continuesAfterUpdate(dataFolder, now)
  const previous = recovery.start({ version, now, pid: process.pid, updateRestart })
  if (previous.kind === 'unclean') {
    // Version and start may each be unknown and are then left out. Without the check, a null start
    // would be logged as a moment in 1970.
    logger.warn(
      '[ketrel] the previous run did not exit cleanly',
      ...(previous.version === null ? [] : [`(version ${previous.version})`]),
      ...(previous.startedAt === null
        ? []
        : [`started ${new Date(previous.startedAt).toISOString()}`]),
    )
  }
  // It comes first only as long as `bootMainProcess` registers no other quit step before it calls
  // this function.
  shell.onQuit(() => recovery.end())
  return recovery
}

/** Opens the store, or says in a dialog why it cannot: who starts Ketrel from a desktop sees no terminal. */
async function openStoreOrTell(shell: DesktopShell): Promise<Store> {
  try {
    return openStore(shell)
  } catch (error) {
    logger.error('[ketrel] the store cannot be opened:', error)
    const reason = errorText(error)
    await shell.dialogs.tellError('Ketrel cannot open its data', reason)
    // Thrown again once the dialog is done, so that the boot stops: everything after it needs the
    // store.
    throw error
  }
}

function forwardEvent(
  event: Exclude<WorkerEvent, { kind: 'sessionEnded' }>,
  push: PushToPage,
): void {
  // A new kind of event needs a case here. Without one it would be dropped silently, and the
  // compiler would not object, since the function returns nothing.
  switch (event.kind) {
    case 'redisPubsub':
      return push('ketrel:redis:pubsub', event.message)
    case 'pgNotification':
      return push('ketrel:pg:notification', event.notification)
    case 'searchPath':
      return push('ketrel:conn:searchPath', event.path)
    case 'pgNotice':
      return push('ketrel:pg:notice', event.notice)
    case 'openingProgress':
      return push('ketrel:datafile:opening', event.percent)
    case 'importProgress':
      return push('ketrel:import:progress', event.progress)
    case 'exportProgress':
      return push('ketrel:export:progress', event.progress)
  }
}

/**
 * Opens the workspace again that was open before an update. If its folder is gone, the
 * workspace screen says so later.
 */
async function reopenWorkspace(
  service: WorkspaceService,
  recent: RecentWorkspaces,
  root: string,
): Promise<void> {
  // Only a root that is still among the recent workspaces is opened. Any other is passed over
  // without a message.
  if (!recent.has(root)) return
  try {
    recent.add((await service.open(root)).root)
  } catch (error) {
    logger.warn('[ketrel] the team workspace could not be opened again:', error)
  }
}
