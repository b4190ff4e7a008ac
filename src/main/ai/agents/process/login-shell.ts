// What would a terminal know that an application started from a menu does not? The user's login shell tells:
// where programs lie, how the coding agents sign in, and which proxy leads out.

import { userInfo } from 'node:os'
import { runCommand } from './run-command'

/** What this process knows of its system and its user. */
export interface Surroundings {
  readonly platform: NodeJS.Platform
  readonly env: NodeJS.ProcessEnv
  readonly home: string
  readonly accountShell: string | null
}

export type Variables = Readonly<Record<string, string>>

const NAMES = [
  ...['PATH', 'DBUS_SESSION_BUS_ADDRESS', 'DISPLAY', 'LANG', 'LC_ALL', 'LC_CTYPE', 'SSH_AUTH_SOCK'],
  ...['HOMEBREW_PREFIX', 'HOMEBREW_CELLAR', 'HOMEBREW_REPOSITORY'],
  ...['XDG_CONFIG_HOME', 'XDG_CURRENT_DESKTOP', 'XDG_DATA_HOME', 'XDG_RUNTIME_DIR'],
  ...['XDG_SESSION_DESKTOP', 'XDG_SESSION_TYPE', 'WAYLAND_DISPLAY'],
  // Where the agents keep their sign-in, how they sign in, and how they reach their service.
  ...['CODEX_HOME', 'CLAUDE_CONFIG_DIR'],
  ...['ANTHROPIC_API_KEY', 'ANTHROPIC_BASE_URL', 'ANTHROPIC_AUTH_TOKEN'],
  ...['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_VERTEX', 'AWS_PROFILE', 'AWS_REGION'],
  ...['AWS_DEFAULT_REGION', 'CLOUD_ML_REGION', 'ANTHROPIC_VERTEX_PROJECT_ID', 'OPENAI_API_KEY'],
  ...['HTTPS_PROXY', 'HTTP_PROXY', 'NO_PROXY', 'https_proxy', 'http_proxy', 'no_proxy'],
  ...['NODE_EXTRA_CA_CERTS', 'SSL_CERT_FILE', 'SSL_CERT_DIR'],
]
const SHELL_TIMEOUT_MS = 5_000
const LAUNCHCTL_TIMEOUT_MS = 2_000

export function hasLoginShell({ platform }: Pick<Surroundings, 'platform'>): boolean {
  return platform === 'darwin' || platform === 'linux'
}

/** Returns the variables that have a value in the login shell. When PATH is missing, no shell has answered. */
export async function readLoginShell(
  surroundings: Surroundings,
  timeoutMs = SHELL_TIMEOUT_MS,
): Promise<Variables> {
  if (!hasLoginShell(surroundings)) return {}
  const found: Record<string, string> = {}
  for (const shell of loginShells(surroundings)) {
    const output = await askLoginShell(shell, captureCommand(), timeoutMs)
    Object.assign(found, readCaptured(output ?? ''))
    if (found.PATH) return found
  }
  if (surroundings.platform !== 'darwin') return found
  const path = await runCommand({
    command: '/bin/launchctl',
    args: ['getenv', 'PATH'],
    env: surroundings.env,
    timeoutMs: LAUNCHCTL_TIMEOUT_MS,
  })
  return path.ok && path.stdout.trim() ? { ...found, PATH: path.stdout.trim() } : found
}

/** Resolves to what the command prints in an interactive login shell, the only kind that reads every profile. */
export async function askLoginShell(
  shell: string,
  command: string,
  timeoutMs: number,
): Promise<string | undefined> {
  if (!/^[\w/.+-]+$/.test(shell)) return undefined
  const { ok, stdout } = await runCommand({
    command: shell,
    args: ['-ilc', command],
    env: process.env,
    sparesChildren: true, // the profile may start a key agent whose address we read
    timeoutMs,
  })
  return ok ? stdout : undefined
}

export function accountShell(): string | null {
  try {
    return userInfo().shell
  } catch {
    return null // the account has no record
  }
}

function loginShells({ platform, env, accountShell }: Surroundings): Set<string> {
  const shells = [env.SHELL, accountShell, platform === 'darwin' ? '/bin/zsh' : '/bin/bash']
  return new Set(shells.flatMap((shell) => shell?.trim() || []))
}

/** A profile may greet, so each value stands between marks. */
function captureCommand(): string {
  return NAMES.flatMap((name) => [
    String.raw`printf '%s\n' '${startMark(name)}'`,
    `printenv ${name} || true`,
    String.raw`printf '%s\n' '${endMark(name)}'`,
  ]).join('; ')
}

function readCaptured(output: string): Variables {
  const entries = NAMES.flatMap((name) => {
    const start = output.indexOf(startMark(name))
    const end = output.indexOf(endMark(name), start)
    if (start === -1 || end === -1) return []
    const value = output.slice(start + startMark(name).length, end).trim()
    return value ? [[name, value]] : []
  })
  return Object.fromEntries(entries)
}

const startMark = (name: string) => `__KETREL_ENV_${name}_START__`
const endMark = (name: string) => `__KETREL_ENV_${name}_END__`
