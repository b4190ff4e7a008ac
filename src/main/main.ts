// Where Ketrel starts. Settles what this process is before anything is opened: the relay for outside AI
// clients, a second launch that hands over to the first, or the application itself.

import './launch/hide-arguments'
import './launch/lasting-node'
import { setTimeout as pause } from 'node:timers/promises'
import { errorText } from '../shared/errors/error-text'
import { createDesktopShell } from '../desktop/create-desktop-shell'
import { reasonOf } from '../desktop/dialogs/disk-failure'
import { logUncaughtFailures } from './log/log-uncaught-failures'
import { initLogger, logger } from './log/logger'

const HANDOVER_ATTEMPTS = 24
const HANDOVER_PAUSE_MS = 500

const shell = createDesktopShell(logger)
if (process.env.KETREL_USER_DATA) shell.useDataFolder(process.env.KETREL_USER_DATA)
const { dataFolder } = shell.facts

if (process.argv.includes('--ketrel-mcp-bridge')) {
  await runMcpBridge()
} else if (await claimDataFolder()) {
  start().catch((error: unknown) => {
    logger.error('[ketrel] boot failed — no window created', error)
    const reason = error instanceof Error ? (error.stack ?? error.message) : error
    process.stderr.write(`[ketrel] boot failed: ${reason}\n`)
    shell.exitNow(1)
  })
} else if (await handsOnRequest()) {
  shell.quit()
} else {
  process.stderr.write(
    `Ketrel is already running with this profile (${dataFolder}). Quit it first, or set ` +
      'KETREL_USER_DATA to another folder to run alongside it.\n',
  )
  shell.quit()
}

async function start(): Promise<void> {
  initLogger(dataFolder)
  logUncaughtFailures()
  // The window takes longest, so it sets out before the application's code is even loaded.
  await shell.ready()
  const { bootMainProcess } = await import('./boot')
  await bootMainProcess(shell)
}

/** Whether this launch asks to open something, which the application that already runs will do. */
async function handsOnRequest(): Promise<boolean> {
  const { launchRequests } = await import('./launch/launch-requests')
  return launchRequests(process.argv.slice(2)).length > 0
}

async function claimDataFolder(): Promise<boolean> {
  try {
    return await claimInTurn()
  } catch (error) {
    const reason = isMissingCompiledPart(error)
      ? `Ketrel cannot load SQLite, in which it keeps its data: it was installed for another Node.js than ` +
        `this one (${process.version}), or without install scripts. Run "npm start" in Ketrel's folder, ` +
        'which installs what fits.'
      : `Ketrel cannot keep its data in ${dataFolder}: ${reasonOf(error)}. Set KETREL_USER_DATA to a ` +
        'folder that you may write to.'
    process.stderr.write(`${reason}\n`)
    shell.system.tellFailedStart(reason)
    return shell.exitNow(1)
  }
}

/**
 * Whether a package's compiled part is absent, which is told by a text alone, or fits another Node.js. No other data
 * folder mends that.
 */
function isMissingCompiledPart(error: unknown): boolean {
  return (
    (error as NodeJS.ErrnoException).code === 'ERR_DLOPEN_FAILED' ||
    errorText(error).startsWith('Could not locate the bindings file')
  )
}

/** Waits for a process that is about to end, for an update or because the user has just closed its window. */
async function claimInTurn(): Promise<boolean> {
  if (shell.claimDataFolder()) return true
  const { installHandoverPending } = await import('./updates/restart-marker')
  for (let attempt = 0; attempt < HANDOVER_ATTEMPTS; attempt++) {
    if (!shell.holderMayEnd() && !installHandoverPending(dataFolder, Date.now())) return false
    await pause(HANDOVER_PAUSE_MS)
    if (shell.claimDataFolder()) return true
  }
  return false
}

async function runMcpBridge(): Promise<void> {
  try {
    const { runBridge } = await import(new URL('./mcp-bridge.js', import.meta.url).href)
    await runBridge({ userDataDir: dataFolder, stdin: process.stdin, stdout: process.stdout })
  } catch (error) {
    const reason = errorText(error)
    process.stderr.write(`[ketrel] mcp bridge failed: ${reason}\n`)
  }
  shell.exitNow(0)
}
