// What the settings screen asks about the coding agents: whether one is ready, and which program it is.

import { files } from '../../desktop/files/in-file-process'
import {
  AGENT_NAMES,
  AiCliChoosePathRequest,
  AiCliStatusRequest,
  type AiCliProvider,
} from '../../shared/ai/cli-agents'
import { openAgentFolder } from '../ai/agents/agent-folder'
import { PATH_SETTINGS } from '../ai/agents/agent-settings'
import { AGENT_PROGRAMS, hasAgentName } from '../ai/agents/process/find-agent'
import { readAgentStatus } from '../ai/agents/status/agent-status'
import type { AppContext } from '../app-context'
import type { Handlers } from './register-handlers'
import { validated } from './validated'

/**
 * Both requests find the program through PATH_SETTINGS, which names the setting that holds the
 * path for each provider. The path is written only on a reset or after a choice has passed
 * refusalOf.
 */
export function agentHandlers({ settings, shell }: AppContext) {
  return {
    'ketrel:ai:cli-status': (_sender, sent) => {
      const { provider } = validated(AiCliStatusRequest, sent)
      const { empty } = openAgentFolder(shell.facts.dataFolder)
      return readAgentStatus(provider, settings.read()[PATH_SETTINGS[provider]], empty)
    },
    'ketrel:ai:cli-choose-path': async (_sender, sent) => {
      const { provider, reset } = validated(AiCliChoosePathRequest, sent)
      const setting = PATH_SETTINGS[provider]
      // A reset answers before any dialog opens, and drops the saved path without checking it.
      if (reset) {
        settings.setSetting(setting, '')
        return { path: '' }
      }
      const title = `Choose the ${AGENT_NAMES[provider]} program`
      // Canceling gives an empty list, so path is undefined and the check is skipped.
      const [path] = await shell.dialogs.chooseOpen({ title, kind: 'file', showHidden: true })
      const error = path === undefined ? undefined : await refusalOf(provider, path)
      if (path === undefined || error) {
        // Cancel and refusal both return the path that is still saved, so the page keeps showing
        // what is in use. The error key is present only for a refusal.
        return { path: settings.read()[setting], ...(error && { error }) }
      }
      settings.setSetting(setting, path)
      return { path }
    },
  } satisfies Handlers
}

/**
 * Returns the reason for a refusal, or undefined if the file may be used. Reading comes first, so
 * a missing file called codex is reported as unreadable and not as wrongly named.
 */
async function refusalOf(provider: AiCliProvider, path: string): Promise<string | undefined> {
  if (!(await isFile(path))) return 'That file could not be read.'
  if (hasAgentName(provider, path)) return undefined
  return `The file must be called ${AGENT_PROGRAMS[provider]} (or ${AGENT_PROGRAMS[provider]}.exe / .cmd on Windows).`
}

/**
 * A failing stat counts as no file, so a path that vanished after the dialog leads to a message
 * instead of a rejected request.
 */
async function isFile(path: string): Promise<boolean> {
  try {
    return (await files.stat(path)).isFile
  } catch {
    return false
  }
}
