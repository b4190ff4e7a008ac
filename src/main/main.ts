// Where Ketrel starts. Settles what this process is before anything is opened: the relay for outside AI
// clients, a second launch that hands over to the first, or the application itself.

import { createDesktopShell } from '../desktop/create-desktop-shell'
import { reasonOf } from '../desktop/dialogs/disk-failure'
import { bootMainProcess } from './boot'
import { logger } from './log/logger'
import { installHandoverPending } from './updates/restart-marker'

const HANDOVER_ATTEMPTS = 24
const HANDOVER_PAUSE_MS = 500

const shell = createDesktopShell()
if (process.env.KETREL_USER_DATA) shell.useDataFolder(process.env.KETREL_USER_DATA)
const { dataFolder } = shell.facts

if (process.argv.includes('--ketrel-mcp-bridge')) {
  await runMcpBridge()
} else if (claimDataFolder()) {
  bootMainProcess(shell).catch((error: unknown) => {
    logger.error('[ketrel] boot failed — no window created', error)
    const reason = error instanceof Error ? (error.stack ?? error.message) : error
    process.stderr.write(`[ketrel] boot failed: ${reason}\n`)
    shell.exitNow(1)
  })
} else {
  process.stderr.write(
    `Ketrel is already running with this profile (${dataFolder}). Quit it first, or set ` +
      'KETREL_USER_DATA to another folder to run alongside it.\n',
  )
  shell.quit()
}

function claimDataFolder(): boolean {
  try {
    return claimInTurn()
  } catch (error) {
    process.stderr.write(
      `Ketrel cannot keep its data in ${dataFolder}: ${reasonOf(error)}. Set KETREL_USER_DATA to a ` +
        'folder that you may write to.\n',
    )
    return shell.exitNow(1)
  }
}

/** Waits for a process that is about to end for an update; nothing else can run meanwhile. */
function claimInTurn(): boolean {
  if (shell.claimDataFolder()) return true
  if (!installHandoverPending(dataFolder, Date.now())) return false
  const pause = new Int32Array(new SharedArrayBuffer(4))
  for (let attempt = 0; attempt < HANDOVER_ATTEMPTS; attempt++) {
    Atomics.wait(pause, 0, 0, HANDOVER_PAUSE_MS)
    if (shell.claimDataFolder()) return true
  }
  return false
}

async function runMcpBridge(): Promise<void> {
  try {
    const { runBridge } = await import(new URL('./mcp-bridge.js', import.meta.url).href)
    await runBridge({ userDataDir: dataFolder, stdin: process.stdin, stdout: process.stdout })
  } catch (error) {
    const reason = error instanceof Error ? error.message : error
    process.stderr.write(`[ketrel] mcp bridge failed: ${reason}\n`)
  }
  shell.exitNow(0)
}
