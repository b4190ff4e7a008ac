// The variables of the login shell that the application lacks. They are read once, before the first coding agent
// is looked for.

import { homedir } from 'node:os'
import {
  accountShell,
  hasLoginShell,
  readLoginShell,
  type Surroundings,
  type Variables,
} from './login-shell'

const RETRY_MS = 60_000
const HOME_RELATIVE = new Set(['CODEX_HOME', 'CLAUDE_CONFIG_DIR'])

export function surroundings(): Surroundings {
  return {
    platform: process.platform,
    env: process.env,
    home: homedir(),
    accountShell: accountShell(),
  }
}

export class ShellEnvironment {
  #variables: Variables = {}
  #isComplete = false
  #failedAt: number | undefined
  #reading: Promise<void> | undefined
  readonly #surroundings: () => Surroundings
  readonly #read: typeof readLoginShell

  constructor(describe = surroundings, read = readLoginShell) {
    this.#surroundings = describe
    this.#read = read
  }

  /** The variables to add to the application's own, of which they replace only PATH. */
  get variables(): Variables {
    return this.#variables
  }

  /** Resolves when the variables are as complete as they get. A shell that failed is asked again after a minute. */
  ready(): Promise<void> {
    if (this.#isComplete) return Promise.resolve()
    if (this.#failedAt !== undefined && Date.now() - this.#failedAt < RETRY_MS) {
      return Promise.resolve()
    }
    this.#reading ??= this.#load().finally(() => (this.#reading = undefined))
    return this.#reading
  }

  async #load(): Promise<void> {
    const around = this.#surroundings()
    const found = await this.#read(around)
    this.#variables = mergeVariables(around, found)
    this.#isComplete = !hasLoginShell(around) || found.PATH !== undefined
    this.#failedAt = this.#isComplete ? undefined : Date.now()
  }
}

export const shellEnvironment = new ShellEnvironment()

/** Returns the login shell's variables that the application lacks, and PATH with the folders of both. */
export function mergeVariables(
  { platform, env, home }: Omit<Surroundings, 'accountShell'>,
  found: Variables,
): Variables {
  const merged: Record<string, string> = {}
  for (const [name, value] of Object.entries(found)) {
    if (env[name]) continue
    merged[name] = HOME_RELATIVE.has(name) ? value.replace(/^~(?=$|\/)/, () => home) : value
  }
  const separator = platform === 'win32' ? ';' : ':'
  const folders = [found.PATH, env.PATH ?? env.Path].flatMap((path) => path?.split(separator) ?? [])
  const path = [...new Set(folders.map((folder) => folder.trim()))].filter(Boolean).join(separator)
  delete merged.PATH
  return path ? { ...merged, PATH: path } : merged
}
