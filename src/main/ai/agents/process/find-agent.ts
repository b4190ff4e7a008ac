// Where does a coding agent lie? At the chosen path, on PATH, where the login shell finds it, or where its
// installer usually puts it.

import { join, posix, win32 } from 'node:path'
import { findProgram } from '../../../../desktop/files/in-file-process'
import type { AiCliProvider } from '../../../../shared/ai/cli-agents'
import { askLoginShell, type Surroundings } from './login-shell'
import { shellEnvironment, surroundings } from './shell-environment'

export interface FoundAgent {
  readonly path: string
  readonly source: 'override' | 'path' | 'login-shell' | 'common'
}

export const AGENT_PROGRAMS: Readonly<Record<AiCliProvider, string>> = {
  codex: 'codex',
  'claude-code': 'claude',
}
const LOOKUP_TIMEOUT_MS = 4_000

/** Undefined when it is not installed, or is not what lies at the chosen path. */
export async function findAgent(
  provider: AiCliProvider,
  chosenPath: string,
): Promise<FoundAgent | undefined> {
  await shellEnvironment.ready()
  const around = surroundings()
  const env = { ...around.env, ...shellEnvironment.variables }
  return searchAgent(provider, chosenPath, { ...around, env })
}

export type SearchPlaces = Pick<Surroundings, 'platform' | 'env' | 'home'>

export async function searchAgent(
  provider: AiCliProvider,
  chosenPath: string,
  places: SearchPlaces,
): Promise<FoundAgent | undefined> {
  const { platform, env } = places
  const isProgram = async (path: string) => (await findProgram([path], platform)) !== undefined
  const path = chosenPath.trim()
  if (path) {
    return hasAgentName(provider, path) && (await isProgram(path))
      ? { path, source: 'override' }
      : undefined
  }

  const onWindows = platform === 'win32'
  const program = AGENT_PROGRAMS[provider]
  const names = onWindows ? ['.exe', '.cmd', '.bat'].map((ending) => program + ending) : [program]
  const findIn = (folders: readonly string[]) =>
    findProgram(
      folders.flatMap((folder) => names.map((name) => join(folder, name))),
      platform,
    )

  // Relative folders such as "." are skipped: they would lead the agent to another place than us, and
  // anybody may have put a program there.
  const { isAbsolute } = onWindows ? win32 : posix
  const pathFolders = (env.PATH ?? env.Path ?? '').split(onWindows ? ';' : ':').filter(isAbsolute)
  const onPath = await findIn(pathFolders)
  if (onPath) return { path: onPath, source: 'path' }
  const ofShell = onWindows ? undefined : await lookUpInLoginShell(program, env.SHELL ?? '')
  if (ofShell && (await isProgram(ofShell))) return { path: ofShell, source: 'login-shell' }
  const common = await findIn(commonFolders(places))
  return common ? { path: common, source: 'common' } : undefined
}

/** Whether a file that the user names can be this agent, going by its name. */
export function hasAgentName(provider: AiCliProvider, path: string): boolean {
  const file = path.split(/[\\/]/).at(-1)!.toLowerCase()
  return file.replace(/\.(?:exe|cmd)$/, '') === AGENT_PROGRAMS[provider]
}

async function lookUpInLoginShell(program: string, shell: string): Promise<string | undefined> {
  const output = await askLoginShell(shell.trim(), `command -v ${program}`, LOOKUP_TIMEOUT_MS)
  const lines = output?.split('\n').map((line) => line.trim()) ?? []
  return lines.findLast((line) => line.startsWith('/')) // an alias or a function has no path
}

function commonFolders({ platform, env, home }: SearchPlaces): string[] {
  const own = [join(home, '.local', 'bin'), join(home, '.claude', 'local')]
  if (platform === 'win32') {
    return [join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'npm'), ...own]
  }
  const packages = [join(home, '.npm-global', 'bin'), join(home, '.bun', 'bin')]
  return [...own, '/opt/homebrew/bin', '/usr/local/bin', ...packages]
}
