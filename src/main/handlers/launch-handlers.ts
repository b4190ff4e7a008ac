// What links and the command line asked for, and the command that terminals know.

import { dirname } from 'node:path'
import { errorText } from '../../shared/errors/error-text'
import type { LauncherStatus } from '../../shared/workspace/launch-action'
import type { AppContext } from '../app-context'
import {
  installedLauncher,
  installLauncher,
  isOnPath,
  launcherScript,
  SYSTEM_FOLDER,
  userFolder,
} from '../launch/launcher'
import type { Handlers } from './register-handlers'

const WHAT_IT_DOES =
  'It lets you run "ketrel open <url | file | folder>" and "ketrel import <file> --into <url> ' +
  '--table <name>" from a terminal, and "ketrel mcp" lets stdio-only AI clients (Claude Desktop) reach ' +
  'Ketrel.'

export function launchHandlers({ shell, launches }: AppContext) {
  return {
    'ketrel:launch:take': () => launches.takePending(),
    'ketrel:cli:status': () => status(),
    'ketrel:cli:install': async () => {
      if (shell.facts.platform === 'win32') return status()
      const folder = await chooseFolder()
      return folder === undefined ? status() : status(install(folder))
    },
  } satisfies Handlers

  function status(message?: string): LauncherStatus {
    const { platform } = shell.facts
    const scriptPath = launcherScript(shell.facts)
    return {
      platform,
      scriptPath,
      installedAt: installedLauncher() ?? null,
      instructions: platform === 'win32' ? windowsInstructions(dirname(scriptPath)) : null,
      ...(message !== undefined && { message }),
    }
  }

  async function chooseFolder(): Promise<string | undefined> {
    const answer = await shell.dialogs.ask({
      kind: 'question',
      title: 'Install the "ketrel" command?',
      text: `${WHAT_IT_DOES}

Your user folder (${userFolder()}) needs no administrator rights.
${SYSTEM_FOLDER} is shared by all users and may need sudo.`,
      buttons: ['Cancel', 'Install system-wide', 'Install for me'],
      defaultButton: 2,
      dismissButton: 0,
    })
    return [undefined, SYSTEM_FOLDER, userFolder()][answer]
  }

  /** Returns what the user reads of it. */
  function install(folder: string): string {
    const script = launcherScript(shell.facts)
    const appImage = process.env.APPIMAGE || undefined
    try {
      const path = installLauncher(script, folder, appImage)
      const isFound = isOnPath(folder)
      return `Installed ${path}${isFound ? '' : `. Add ${folder} to your PATH to use it.`}`
    } catch (error) {
      // The script within an AppImage is gone when it ends, so no link may lead there.
      const mayLink = folder === SYSTEM_FOLDER && appImage === undefined
      const hint = mayLink ? ` Try: sudo ln -sf "${script}" ${folder}/ketrel` : ''
      return `Could not install: ${errorText(error)}.${hint}`
    }
  }
}

function windowsInstructions(folder: string): string {
  return [
    'Add the launcher folder to your PATH, then open a new terminal:',
    '  1. Search the Start menu for "environment variables" and open those for your account.',
    `  2. Select Path, choose Edit and New, and enter ${folder}`,
    'Then run:  ketrel open <connection-url | file | folder>',
    'MCP clients that only speak stdio use:  ketrel mcp',
  ].join('\n')
}
